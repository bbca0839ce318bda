// How the game is shown and paced, as mods want it: while their plugins are activated, and as the game runs. Functions that
// answer an int refuse nonsense with 0; what happened is logged.
#pragma once

#include "common/types.h"

// --- The picture's shape: at least 4:3, numbers up to 99 ---
int psx_mod_set_fixed_display_aspect(u32 num, u32 den);
int psx_mod_set_adaptive_display_aspect(u32 most_num, u32 most_den); // the window's, up to this; 0:0: any
void adapt_display_aspect();                                         // once per frame

// The game's 3D scenes are drawn for that shape: squeezed, or with more columns ("native wide").
void refresh_widescreen_projection(); // once per frame
void psx_ws_set_native_wide(int on);
u32 psx_ws_get_native_wide();
void projection_set_fov_scale(double scale);           // above 1 the player sees more of the game's world
void projection_start(u32 anchor_addr, bool hud_sprt); // what the title says of its HUD: see runtime/widescreen

// Automatic placing of flat pictures (runtime/widescreen/primitives.h): 1 scales them both ways beyond 16:9.
int psx_mod_set_widescreen_hud_size(u32 proportional);

// --- Pace: frames a second from 60 to 1000, and 0 ---
int psx_mod_set_native_vblank_rate(u32 fps); // of the guest; 0: as fast as it goes
// Pictures between the guest's, which keeps its pace; 0: as many as the display shows.
int psx_mod_set_frame_interpolation(u32 fps);
int psx_mod_set_frame_interpolation_blend(u32 kind);    // BlendKind
int psx_mod_set_frame_interpolation_source(u32 source); // 0 every vertical blank, 1 new pictures
int psx_smooth_60fps_set(int on);
int psx_mod_set_auto_skip_fmv(u32 on);

// --- Looks ---
// Strength from 0 to 1; anything else keeps the present one.
int psx_video_set_scanlines(int on, float strength);
bool psx_video_get_scanlines(float* strength);   // which may be null
void psx_mod_set_texture_filter(u32 filter);     // 0 to 2; goes before what the player chose
extern int g_mod_texfilter;                      // -1: none
int psx_mod_set_bezel_artwork(const char* path); // an image around the picture

// --- What the title's state doesn't allow ---
void psx_mod_set_rewind_blocked(int blocked);
void psx_mod_set_savestate_blocked(int blocked);

// --- Start-up ---
extern bool g_mods_want_opengl; // something above needs it: choose that renderer
void mod_video_start();         // once the renderer is there
