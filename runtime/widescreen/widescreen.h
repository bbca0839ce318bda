// The widescreen engine: shows a game made for a 4:3 screen in a wider picture. Everything else depends on the margin: how
// many guest pixels are visible beyond each side of the console's picture. Emulation thread only.
//
// See also: cull.h (what the game leaves out because it can't be seen), primitives.h (where the HUD and backdrops go), views.h
// (scrolling backgrounds), diagnostics.h.
#pragma once

#include "common/types.h"

#include <vector>

struct GpuDisplayInfo;

enum WidescreenMode {
    WS_OFF,
    WS_RATIO,      // the guest's positions are squeezed toward the middle, the picture is stretched back
    WS_NATIVE_WIDE // the picture itself has more columns on both sides
};
void gpu_ws_configure(int num, int den, u32 anchor_addr, int hud_sprt, int mode);
extern bool g_ws_on;        // the mode isn't WS_OFF
bool ws_picture_is_stale(); // a state was just loaded: the picture was begun before that, perhaps for another shape

// --- How much wider ---
int psx_ws_x_margin();
int psx_ws_activation_margin();              // for objects that become active when they come into view
int ws_nw_configured_offset();               // extra columns on each side with WS_NATIVE_WIDE
int ws_nw_offset();                          // the same in this frame: 0 when it is shown as 4:3
int ws_nw_extra();                           // both sides together
int ws_native_wide_active();                 // this frame has extra columns
int gpu_ws_display_width();                  // of the console's picture
int ws_nw_present_width();                   // of the whole picture
int ws_drawn_picture_at(int x);              // the first column in VRAM of the picture that the display shows from x
void gpu_ws_set_margin_override(int pixels); // negative: automatic
void gpu_ws_set_cull_guard_pixels(int pixels);
void gpu_ws_set_activation_guard_pixels(int pixels);
void gpu_ws_set_local_view_only(int on);
void gpu_ws_set_local_view_scope(int on);
int gpu_ws_local_view_only();

// --- What is on the screen: only the 3D game itself is shown wide ---
int gpu_ws_present_native_43(); // this frame is drawn as the console shows it
bool ws_picture_is_43();        // the picture being shown was drawn like that
void gpu_ws_set_gte_game_mode(int on);
void gpu_ws_set_full_2d(int on); // 2D scenes are shown wide, too
void gpu_ws_set_gameplay_state_gate(u32 address, const u32* values, int count);
void gpu_ws_set_native_scene_predicate(int (*predicate)());
void psx_ws_note_gte_project(int vertices);
void ws_note_projected(const u32* vertices, int count); // positions on the screen, from the geometry engine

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
int gpu_ws_precise_nclip_enabled();                           // wanted, and the picture is wider
int gpu_ws_native_wide_projection_correction(u64* corrected); // whether it's on; how many vertices it moved
void gpu_ws_note_projection_corrected();

// --- Two players side by side: with netplay each sees only their own half, as wide as the whole picture ---
void gpu_ws_set_netplay_local_viewport(int enabled, int port);
void gpu_ws_set_local_viewport_native_wide(int on);
int gpu_ws_local_viewport_mode(); // how that half is widened; WS_OFF: everyone sees the whole picture
void gpu_ws_set_local_viewport_state_gate(u32 address, const u32* values, int count); // a guest word's values while two play
void gpu_ws_set_local_viewport_width_sites(const u32* sites, int count);
int psx_ws_is_local_viewport_width_site(u32 pc);
u32 psx_ws_local_viewport_width(u32 width);
int gpu_last_frame_vertical_split_screen();
int gpu_ws_netplay_local_viewport_width(); // 0: no such half is shown
int gpu_ws_netplay_local_viewport_base_x();
bool ws_crop_to_own_half(GpuDisplayInfo* picture); // false: everyone sees the whole picture
void gpu_vertical_split_debug(int* active, int* left_age, int* right_age);
