// The widescreen engine: tells the 3D game from menus, movies and title screens, which stay as the console shows them.
#include "runtime/widescreen/widescreen_local.h"

#include "runtime/frame/frame.h"

#include <algorithm>

int gpu_ws_present_native_43() {
    const WidescreenModel& w = g_ws;
    if (w.mode == WS_OFF) return 0;
    if (w.native_scene && w.native_scene()) return 1;
    return i32(g_frame_count) - w.last_gte_stamp >= 46;
}

void psx_ws_note_gte_project(int vertices) {
    WidescreenModel& w = g_ws;
    const i32 frame = i32(g_frame_count);
    if (frame != w.gte_frame) {
        w.gte_prev_verts = w.gte_frame + 1 == frame ? w.gte_count : 0;
        w.gte_frame = frame;
        w.gte_count = 0;
    }
    w.gte_count += vertices;
    if (w.gte_game_mode_cfg && w.gte_count >= 3) w.last_gte_stamp = frame;
    if (w.gte_count < 48 || w.last_world3d_stamp == frame) return;
    if (w.last_world3d_stamp + 1 == frame) w.sust_world3d_stamp = frame;
    w.last_world3d_stamp = frame;
}

void gpu_ws_set_gte_game_mode(int on) { g_ws.gte_game_mode_cfg = on != 0; }

void gpu_ws_set_gameplay_state_gate(u32 address, const u32* values, int count) {
    g_ws.gameplay_state_addr = address;
    g_ws.gameplay_state_value_count = std::clamp(count, 0, 16);
    std::copy_n(values, g_ws.gameplay_state_value_count, g_ws.gameplay_state_values);
}

void gpu_ws_set_native_scene_predicate(int (*predicate)()) { g_ws.native_scene = predicate; }
void psx_mod_set_world_scene_predicate(int (*predicate)()) { g_ws.world_scene = predicate; }
void psx_mod_set_retained_scene_predicate(int (*predicate)()) { g_ws.retained_scene = predicate; }
