// Speeds up a title's routine that polls for the vertical blank while the disc loads. For calls from the places that
// game.toml lists, guest time first advances straight to the next interrupt; then the guest's own routine runs.
#pragma once

#include "common/types.h"

// --- Start-up ---
// The address of the routine, and of the guest's variables that it reads. The pointers have to point to the GPU's status and to
// timer 1. If `function` is 0, all of this is off.
struct VsyncQueryRoutine {
    u32 function, counter, gpustat_pointer, timer1_pointer, timer1_cache;
};
void psx_vsync_query_hle_configure(const VsyncQueryRoutine& routine);
// Adds the return address of a call that may skip time. Returns false if the list is full.
bool psx_vsync_query_hle_add_event_horizon_site(u32 return_address);
bool psx_vsync_query_hle_add_extra_event_horizon_site(u32 return_address);

// --- Switches ---
void psx_vsync_query_hle_set_enabled(i32 on);               // on by default
void psx_vsync_query_hle_set_horizon_enabled(i32 on);       // on by default
void psx_vsync_query_hle_set_extra_horizon_enabled(i32 on); // lets calls from the extra sites skip time
void psx_vsync_query_hle_set_horizon_any(i32 on);           // lets calls from anywhere skip time

// --- Statistics ---
struct VsyncQuerySkips {
    u64 count, cycles;
};
VsyncQuerySkips psx_vsync_query_hle_skips();
// Writes statistics as members of a JSON object, without its braces. Returns their length.
int psx_vsync_query_hle_stats_json(char* buffer, i32 size);
