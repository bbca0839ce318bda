// The widescreen engine shows a game that was made for a 4:3 screen in a wider picture. Everything else depends on the margin:
// the number of guest pixels that are visible beyond each side of the console's picture. Only the emulation thread may call
// these functions.
//
// See also: cull.h (objects that the game leaves out because they would be invisible), primitives.h (positions of the HUD and
// backdrops), views.h (scrolling backgrounds), diagnostics.h.
#pragma once

#include "common/types.h"

#include <vector>

struct GpuDisplayInfo;

enum WidescreenMode {
    WS_OFF,
    WS_RATIO,      // the guest's positions are squeezed toward the middle, and the picture is stretched
    WS_NATIVE_WIDE // the picture itself gets more columns on both sides
};
void gpu_ws_configure(int num, int den, u32 anchor_addr, int hud_sprt, int mode);
extern bool g_ws_on; // false if the mode is WS_OFF
// Returns whether a state was loaded so recently that the guest hasn't drawn a complete picture since.
bool ws_picture_is_stale();

// --- How much wider ---
int psx_ws_x_margin();
// Returns the margin for objects that the game activates when they come into view.
int psx_ws_activation_margin();
// Returns the number of extra columns on each side with WS_NATIVE_WIDE.
int ws_nw_configured_offset();
// Like ws_nw_configured_offset(), but returns 0 if the current frame is shown as 4:3.
int ws_nw_offset();
int ws_nw_extra();           // number of extra columns on both sides together
int ws_native_wide_active(); // whether the current frame has extra columns
int gpu_ws_display_width();  // width of the console's picture
int ws_nw_present_width();   // width of the whole picture
// Returns the first VRAM column of the picture displayed from column `x`. The columns differ while a game shakes the screen.
int ws_drawn_picture_at(int x);
void gpu_ws_set_margin_override(int pixels); // a negative number restores the automatic margin
void gpu_ws_set_cull_guard_pixels(int pixels);
void gpu_ws_set_activation_guard_pixels(int pixels);
void gpu_ws_set_local_view_scope(int on);
void ws_widen_only_local_view(bool on);
// Returns true while a plugin runs that must not change what the game computes or what is in VRAM. Calls that would do so are then
// ignored. Supplied by the mods.
extern bool (*g_ws_is_locked)();
int gpu_ws_local_view_only();

// --- What is on the screen: only the 3D game itself is shown wide ---
int gpu_ws_present_native_43(); // whether the current frame is drawn as the console shows it
bool ws_picture_is_43();        // whether the displayed picture was drawn as the console shows it
void gpu_ws_set_gte_game_mode(int on);
void gpu_ws_set_full_2d(int on); // also shows 2D scenes wide
void gpu_ws_set_gameplay_state_gate(u32 address, const u32* values, int count);
void psx_ws_note_gte_project(int vertices);
// Records positions on the screen that the geometry engine has computed.
void ws_note_projected(const u32* vertices, int count);

// --- When the game goes back in time or draws a frame twice, what is known of its pictures goes back, too ---
struct WidescreenMoment {
    u32 frame = 0;
    std::vector<u8> seen, tags, ui_groups, projected;
};
void ws_note_moment(WidescreenMoment& moment);
void ws_return_to(const WidescreenMoment& moment);

// --- Precise positions ---
void gpu_ws_set_precise_nclip(int on);
int gpu_ws_precise_nclip_wanted();
// Returns whether the option is on and the picture is wider than the console's.
int gpu_ws_precise_nclip_enabled();
// Returns whether the correction is on, and sets `corrected` to the number of vertices that it has moved.
int gpu_ws_native_wide_projection_correction(u64* corrected);
void gpu_ws_note_projection_corrected();

// --- Two players side by side: with netplay each sees only their own half, as wide as the whole picture ---
void gpu_ws_set_netplay_local_viewport(int enabled, int port);
void gpu_ws_set_local_viewport_native_wide(int on);
// Returns how the player's own half is widened, or WS_OFF if everyone sees the whole picture.
int gpu_ws_local_viewport_mode();
// Sets the address of a guest word, and the values that the word has while two players play.
void gpu_ws_set_local_viewport_state_gate(u32 address, const u32* values, int count);
void gpu_ws_set_local_viewport_width_sites(const u32* sites, int count);
int psx_ws_is_local_viewport_width_site(u32 pc);
u32 psx_ws_local_viewport_width(u32 width);
int gpu_last_frame_vertical_split_screen();
int gpu_ws_netplay_local_viewport_width(); // 0 unless the player's own half is shown wide
int gpu_ws_netplay_local_viewport_base_x();
// Crops the picture to the player's own half. Returns false if everyone sees the whole picture.
bool ws_crop_to_own_half(GpuDisplayInfo* picture);
void gpu_vertical_split_debug(int* active, int* left_age, int* right_age);
