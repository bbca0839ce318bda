// The widescreen engine: its model, as its files share it.
#pragma once

#include "runtime/widescreen/widescreen.h"

struct WidescreenModel {
    int mode = WS_OFF;
    int cfg_num = 4, cfg_den = 3; // the display's aspect
    int xnum = 1, xden = 1;       // what the guest's x is multiplied by; 1 : 1 but with WS_RATIO
    u32 anchor_addr = 0;          // of the HUD's sprites
    bool hud_sprt = false;
    int margin_override = -1;
    int cull_guard_pixels = 0, activation_guard_pixels = 0;
    bool local_view_only = false, local_view_scope = false;
    bool gte_game_mode_cfg = false, precise_nclip_cfg = false;
    bool projection_correction = false;
    u64 corrected_vertices = 0;

    u32 gameplay_state_addr = 0, gameplay_state_values[16] = {};
    int gameplay_state_value_count = 0;
    int (*native_scene)() = nullptr;
    int (*world_scene)() = nullptr;
    int (*retained_scene)() = nullptr;

    // Frames in which something was seen
    i32 gte_frame = -1, gte_count = 0, gte_prev_verts = 0;
    i32 last_gte_stamp = -1000, last_world3d_stamp = -1000, sust_world3d_stamp = -1000;

    bool is_wide() const { return cfg_num * 3 > cfg_den * 4; }
};
extern WidescreenModel g_ws;
