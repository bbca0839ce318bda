// The widescreen engine: its model, as its files share it.
#pragma once

#include "runtime/frame/frame.h"
#include "runtime/widescreen/widescreen.h"

// A word of the guest and the values that mean something; without an address it says nothing.
struct StateGate {
    u32 address = 0, values[16] = {};
    int count = 0;
    void set(u32 address, const u32* values, int count);
    bool is_set() const { return address && count; }
    bool matches() const; // false when it isn't set
};

struct WidescreenModel {
    int mode = WS_OFF;
    int cfg_num = 4, cfg_den = 3; // the display's aspect
    int xnum = 1, xden = 1;       // what the guest's x is multiplied by; 1 : 1 but with WS_RATIO
    u32 anchor_addr = 0;          // of the HUD's sprites
    bool hud_sprt = false;
    int margin_override = -1;
    int cull_guard_pixels = 0, activation_guard_pixels = 0;
    bool local_view_only = false, local_view_scope = false;
    bool gte_game_mode_cfg = false, full_2d = false, precise_nclip_cfg = false;
    bool projection_correction = false;
    u64 corrected_vertices = 0;

    StateGate gameplay;
    int (*native_scene)() = nullptr;
    int (*world_scene)() = nullptr;
    int (*retained_scene)() = nullptr;

    // Two players side by side
    bool local_viewport_cfg = false, local_viewport_native = false;
    int local_viewport_slot = 0;
    StateGate split_gate;

    // Frames in which something was seen
    i32 gte_frame = -1, gte_count = 0, gte_prev_verts = 0;
    i32 last_gte_stamp = -1000, last_world3d_stamp = -1000, sust_world3d_stamp = -1000;
    i32 last_tag_stamp = -1000; // a sprite of the display was tagged
    i32 last_3d_stamp = -1000;  // a shaded polygon was drawn
    i32 last_ovh_stamp = -1000, sust_ovh_stamp = -1000; // polygons reached beyond the console's picture
    int ovh_count = 0, prev_ovh_count = 0;

    // Where displayed pictures begin in VRAM, the latest ones
    int fb_base[4] = {}, fb_count = 0;

    bool is_wide() const { return cfg_num * 3 > cfg_den * 4; }
    bool is_native_wide() const { return mode == WS_NATIVE_WIDE && is_wide(); }
    bool is_squeezed() const { return xnum != xden; }
    bool is_display_base(int x) const;
};
extern WidescreenModel g_ws;

inline u32 ws_frame() { return u32(g_frame_count); }
// What is said of a primitive holds for the frame in which it was said and the next two.
inline bool ws_is_alive(u32 stamp) { return ws_frame() - stamp <= 2; }
// Quotients are rounded to the nearest number, halves away from zero.
inline i64 ws_divide(i64 value, i64 by) { return (value < 0 ? value - by / 2 : value + by / 2) / by; }
inline bool ws_ratio_active() { return g_ws.is_squeezed() && !gpu_ws_present_native_43(); }
int ws_squeeze(int x, int anchor); // towards a point, by the ratio

// --- Layout of the console's picture (viewports.cpp) ---
int ws_disp_w();
int ws_disp_x();
struct LocalViewport {
    int x, half, width, extra;
};
bool ws_split_is_live(); // both halves were drawn lately, and the game says that it plays so
bool ws_local_viewport_layout(LocalViewport* out);
bool ws_local_viewport_draw_target(int* x);
bool ws_display_viewport_draw_target(int* x);

bool ws_movie_plays();             // scenes.cpp
bool ws_backdrop_ends_at_edges();  // backdrops.cpp: lately, pictures that are made for the console's screen alone
void ws_split_vblank();            // viewports.cpp
void ws_sites_changed();           // site_hooks.cpp: tables, or whether they are needed

// --- Another console, or another state ---
void ws_forget_scenes();
void ws_forget_split();
void ws_forget_tags();
void ws_forget_backdrop_columns();
