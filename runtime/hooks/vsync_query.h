// Speeds up a title's routine that polls for the vertical blank while the disc loads. For calls from the places that
// game.toml lists, guest time first advances straight to the next interrupt; then the guest's own routine runs.
#pragma once

#include "common/types.h"

// --- Start-up ---
// The routine, and the guest's variables that it reads: the pointers have to point to the GPU's status and to timer 1.
// A routine of 0 turns all of this off.
struct VsyncQueryRoutine {
    u32 function, counter, gpustat_pointer, timer1_pointer, timer1_cache;
};
void psx_vsync_query_hle_configure(const VsyncQueryRoutine& routine);
// Return addresses of the calls that may skip time. False when the list is full.
bool psx_vsync_query_hle_add_event_horizon_site(u32 return_address);
bool psx_vsync_query_hle_add_extra_event_horizon_site(u32 return_address);

// --- Switches ---
void psx_vsync_query_hle_set_enabled(i32 on);               // on from the start
void psx_vsync_query_hle_set_horizon_enabled(i32 on);       // on from the start
void psx_vsync_query_hle_set_extra_horizon_enabled(i32 on); // for the extra places
void psx_vsync_query_hle_set_horizon_any(i32 on);           // for calls from anywhere

// --- Statistics ---
int psx_vsync_query_hle_stats_json(char* buffer, i32 size); // members without braces; returns the length
