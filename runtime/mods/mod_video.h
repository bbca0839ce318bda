// Settings of mods for the picture. The functions for plugins are in plugin_api.h; this file has the functions for the host.
#pragma once

#include "runtime/include/plugin_api.h"

// --- The picture's shape ---
void adapt_display_aspect(); // call once per frame

// Adapts the game's 3D scenes to the picture's shape. They are either squeezed, or get more columns ("native wide").
void refresh_widescreen_projection();        // call once per frame
void projection_set_fov_scale(double scale); // above 1 the player sees more of the game's world
// Sets the title's settings for its HUD. They are described in runtime/widescreen.
void projection_start(u32 anchor_addr, bool hud_sprt);

// --- Looks ---
extern int g_mod_texfilter; // the texture filter that a mod has requested, or -1

// --- Start-up ---
extern bool g_mods_want_opengl; // a mod has asked for something that only OpenGL can do
void mod_video_start();         // call once the renderer is ready
