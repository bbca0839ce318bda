// Frame pacing. The guest's video standard sets the rate, and the host's clock keeps it; the display's rate is only used if it
// is practically the same. Mods may set another rate: psx_mod_set_native_vblank_rate and psx_mod_set_frame_interpolation
// (plugin_api.h).
#pragma once

#include "common/types.h"

// --- Settings: start-up and menus write them, then call apply_present_cadence ---
enum VsyncMode { VSYNC_ADAPTIVE = -1, VSYNC_OFF, VSYNC_ON, VSYNC_VARIABLE_REFRESH };
extern int g_video_vsync;

// --- State to look at ---
extern double g_guest_frame_period_ms; // of the guest's video standard
extern double g_frame_period_ms;       // what the loop waits for; 0: no waiting
extern double g_host_refresh_hz;       // of the window's display; 0 when unknown
extern double g_host_refresh_max_hz;   // the highest it offers at this size

// --- Fast-forward ---
extern double g_fast_forward_speed; // the player's, for this frame: 0 for normal, -1 for as fast as possible
// Whether the latest frame was fast-forwarded: by the player, during a load, or to skip a movie. Measurements then say nothing
// about normal play, and nobody looks at details.
extern bool g_is_fast_forwarded;

// --- Keeping up with changes ---
void set_guest_cadence(double period_ms); // instead of the video standard's; 0: no waiting
void sync_guest_cadence_to_video_standard();
// Checks the window's display, at most once a second unless forced.
void refresh_host_display_cadence(bool force);
void apply_present_cadence(); // tells the presenter whether to wait for the display
void log_present_cadence();

int present_effective_swap_interval(); // 0, 1, or -1 for adaptive
int psx_present_vsync_owns_cadence();  // the display runs at the guest's rate and may replace the clock
// For displays where vsync takes far too long: slow pictures so far, and whether vsync was turned off for the rest of the run.
extern u32 g_present_slow_count;
extern bool g_present_vsync_disabled;

// --- The rules behind it ---
bool panel_matches_guest(double guest_period_ms, double panel_hz);
double paced_period_ms(double guest_period_ms, double panel_hz);
int swap_interval_for(int vsync_mode, double period_ms, double panel_hz);
