// The widescreen engine: tells the 3D game from menus, movies and title screens, which stay as the console shows them.
#include "runtime/widescreen/widescreen_local.h"

#include "platform/environment.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/gpu/state.h"
#include "runtime/widescreen/diagnostics_local.h"

#include <initializer_list>

namespace {

// 3D that was sure once is believed for a moment without new signs.
struct SceneLatch {
    u32 asked = 0, sure = 0; // frames
    bool is_3d = false;
};
SceneLatch s_latch;

// What a scene that is to be retained looked like before.
struct SceneHold {
    bool is_valid = false, is_43 = true, is_retained = false;
    u32 display = 0;
};
SceneHold s_hold;

struct {
    u32 frame = ~0u;
    bool plays = false;
} s_movie;

// PSX_WS_FORCE_2D=1: flat scenes are wide, too.
bool is_forced() {
    static const bool s_forced = env_is_1("PSX_WS_FORCE_2D");
    return s_forced;
}

bool split_is_shown_whole() {
    return g_ws.local_viewport_cfg && g_ws.local_viewport_native && ws_split_is_live();
}

bool is_world_scene() { return g_ws.mode == WS_NATIVE_WIDE && g_ws.world_scene && g_ws.world_scene(); }

} // namespace

bool ws_shows_signs_of_3d() {
    const WidescreenModel& w = g_ws;
    if (is_world_scene() || split_is_shown_whole()) return true;
    if (w.gameplay.is_set()) return w.gameplay.matches();
    if (is_forced() || w.full_2d) return true;
    constexpr u32 PATIENCE = 46;
    if (w.gte_game_mode_cfg && ws_frame() - u32(w.last_gte_stamp) < PATIENCE) return true;
    return ws_is_alive(u32(w.last_tag_stamp));
}

namespace {

bool is_surely_3d() {
    const WidescreenModel& w = g_ws;
    if (is_world_scene() || split_is_shown_whole()) return true;
    if (w.gte_game_mode_cfg || w.full_2d || is_forced()) return true;
    if (ws_backdrop_ends_at_edges()) return false;
    constexpr u32 RECENT = 6;
    const u32 now = ws_frame();
    if (i32(now - s_latch.asked) < 0) s_latch.is_3d = false; // another state was loaded
    s_latch.asked = now;
    if (now - u32(w.sust_ovh_stamp) <= RECENT) {
        s_latch.is_3d = true;
        s_latch.sure = now;
        return true;
    }
    return s_latch.is_3d && (ws_is_alive(u32(w.last_world3d_stamp)) || now - s_latch.sure <= RECENT);
}

// Some scenes look flat for a moment and go on: the title says so, and they stay as they were.
int keep_or_settle(bool is_43) {
    const WidescreenModel& w = g_ws;
    if (w.mode != WS_NATIVE_WIDE || !w.retained_scene) return is_43;
    if (ws_movie_plays()) {
        s_hold = {true, true, false, 0};
        return 1;
    }
    enum { BEGINS = 1, GOES_ON = 2 };
    const u32 display = g_gpu.display_area_y << 10 | g_gpu.display_area_x;
    const int answer = w.retained_scene();
    if (answer == BEGINS) {
        s_hold.is_retained = true;
        s_hold.display = display;
    } else if (answer != GOES_ON || display != s_hold.display) {
        s_hold.is_retained = false;
    }
    if (s_hold.is_retained && s_hold.is_valid) return s_hold.is_43;
    s_hold.is_valid = true;
    s_hold.is_43 = is_43;
    return is_43;
}

} // namespace

bool ws_movie_plays() {
    if (s_movie.frame != ws_frame()) s_movie = {ws_frame(), mdec_recently_active(30)};
    return s_movie.plays || gpu_display_is_depth24();
}

int gpu_ws_present_native_43() {
    const WidescreenModel& w = g_ws;
    if (w.mode == WS_OFF) return 0;
    if (w.native_scene && w.native_scene()) return 1;
    const bool is_3d = ws_shows_signs_of_3d() && is_surely_3d();
    if (!is_3d) s_latch.is_3d = false;
    if (is_3d && (w.mode != WS_NATIVE_WIDE || !w.retained_scene)) return ws_movie_plays();
    return keep_or_settle(!is_3d);
}

void ws_forget_scenes() {
    WidescreenModel& w = g_ws;
    s_latch = {};
    s_hold = {};
    s_movie = {};
    w.gte_frame = -1;
    w.gte_count = w.gte_prev_verts = w.ovh_count = w.prev_ovh_count = 0;
    for (i32* stamp : {&w.last_gte_stamp, &w.last_world3d_stamp, &w.sust_world3d_stamp, &w.last_tag_stamp, &w.last_3d_stamp,
                       &w.last_ovh_stamp, &w.sust_ovh_stamp})
        *stamp = i32(ws_frame()) - 1000;
}

void psx_ws_note_gte_project(int vertices) {
    WidescreenModel& w = g_ws;
    const i32 frame = i32(ws_frame());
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
void gpu_ws_set_full_2d(int on) { g_ws.full_2d = on != 0; }
void gpu_ws_set_gameplay_state_gate(u32 address, const u32* values, int count) {
    g_ws.gameplay.set(address, values, count);
}
void gpu_ws_set_native_scene_predicate(int (*predicate)()) { g_ws.native_scene = predicate; }
void psx_mod_set_world_scene_predicate(int (*predicate)()) { g_ws.world_scene = predicate; }
void psx_mod_set_retained_scene_predicate(int (*predicate)()) {
    s_hold = {};
    g_ws.retained_scene = predicate;
}
