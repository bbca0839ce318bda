// How mods change the way the game is shown. The functions for plugins are in plugin_api.h; the rest is here.
#pragma once

#include "runtime/include/plugin_api.h"

// --- The picture's shape ---
void adapt_display_aspect(); // once per frame

// Adapts the game's 3D scenes to the picture's shape: squeezed, or with more columns ("native wide").
void refresh_widescreen_projection();                  // once per frame
void projection_set_fov_scale(double scale);           // above 1 the player sees more of the game's world
void projection_start(u32 anchor_addr, bool hud_sprt); // the title's settings for its HUD: see runtime/widescreen

// --- Looks ---
extern int g_mod_texfilter; // the texture filter that a mod wants; -1: none

// --- Start-up ---
extern bool g_mods_want_opengl; // a mod has asked for something that only OpenGL can do
void mod_video_start();         // call once the renderer is ready
