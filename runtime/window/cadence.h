// Frame pacing. The guest's video standard sets the frame rate, and the host's clock keeps it. If the display's rate is
// practically the same, the display's rate is used instead. Mods may set another rate: see psx_mod_set_native_vblank_rate and
// psx_mod_set_frame_interpolation in plugin_api.h.
#pragma once

#include "common/types.h"

// --- Settings: start-up and mods write them, and apply_present_cadence puts them into effect ---
enum VsyncMode { VSYNC_ADAPTIVE = -1, VSYNC_OFF, VSYNC_ON, VSYNC_VARIABLE_REFRESH };
extern int g_video_vsync;

// --- State to look at ---
extern double g_guest_frame_period_ms; // duration of a frame according to the guest's video standard
extern double g_frame_period_ms;       // duration of a frame that the main loop keeps; 0 if it doesn't wait
extern double g_host_refresh_hz;       // current rate of the window's display; 0 if unknown
extern double g_host_refresh_max_hz;   // highest rate of that display at its current size

// --- Fast-forward ---
// Speed that the player has chosen for this frame: 0 for normal speed, -1 for as fast as possible.
extern double g_fast_forward_speed;
// Set if the latest frame was fast-forwarded: by the player, during a load, or to skip a movie. Measurements of such frames say
// nothing about normal play.
extern bool g_is_fast_forwarded;

// --- Keeping up with changes ---
// Sets a fixed duration for frames, which replaces that of the video standard. 0 turns waiting off.
void set_guest_cadence(double period_ms);
void sync_guest_cadence_to_video_standard();
// Checks the refresh rate of the window's display. Unless forced, this happens at most once a second for the same display.
void refresh_host_display_cadence(bool force);
void apply_present_cadence(); // tells the presenter whether to wait for the display
void log_present_cadence();

// Returns 0 for no vsync, 1 for vsync, or -1 for adaptive vsync.
int present_effective_swap_interval();
// Returns whether the display runs at the guest's rate, so that vsync can replace the clock.
int psx_present_vsync_owns_cadence();
// On some displays, vsync takes far too long. These are the number of slow pictures so far, and whether vsync was turned off
// because of them.
extern u32 g_present_slow_count;
extern bool g_present_vsync_disabled;

// --- The rules behind it ---
bool panel_matches_guest(double guest_period_ms, double panel_hz);
double paced_period_ms(double guest_period_ms, double panel_hz);
int swap_interval_for(int vsync_mode, double period_ms, double panel_hz);
