// A title's routine that asks for the vertical blank, called over and over while the disc loads. From the
// places that game.toml names, each call takes guest time straight to the next interrupt; the guest's own
// routine then answers.
#pragma once

#include "common/types.h"

// --- Start-up ---
// The routine, and the guest's variables that it reads: the pointers have to lead to the GPU's status and to
// timer 1. A routine of 0 switches all this off.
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

// --- What came of it ---
int psx_vsync_query_hle_stats_json(char* buffer, i32 size); // members without braces; returns the length
