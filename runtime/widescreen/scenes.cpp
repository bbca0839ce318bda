// Distinguishes 3D scenes from menus, movies and title screens, which the widescreen engine shows as the console does.
#include "runtime/widescreen/widescreen_local.h"

#include "platform/environment.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/include/plugin_api.h"
#include "runtime/netplay/netplay.h"

namespace {

// Returns true if PSX_WS_FORCE_2D=1 is set. Flat scenes are then wide, too. Ignored in a match, because a squeezed scene also looks
// different in VRAM, which has to be the same for all players.
bool is_forced() {
    static const bool s_forced = env_is_1("PSX_WS_FORCE_2D");
    return s_forced && !psx_netplay_active();
}

bool split_is_shown_whole() { return g_ws.local_viewport_cfg && g_ws.local_viewport_native && ws_split_is_live(); }

bool is_world_scene() { return g_ws.mode == WS_NATIVE_WIDE && g_ws.world_scene && g_ws.world_scene(); }

} // namespace

bool ws_shows_signs_of_3d() {
    const WidescreenModel& w = g_ws;
    if (is_world_scene() || split_is_shown_whole()) return true;
    if (w.gameplay.is_set()) return w.gameplay.matches();
    if (is_forced() || w.full_2d) return true;
    // A flash or a curtain may hide the scene for a moment. A scene that stands still also counts as 3D.
    constexpr u32 PATIENCE = 46, FLAT_PATIENCE = 10, FLATS = 3;
    const auto& painting = g_ws_seen.painting;
    const u32 patience = painting.verdict.flats < FLATS ? PATIENCE : FLAT_PATIENCE;
    if (w.gte_game_mode_cfg && (painting.shows_scene || ws_frame() - u32(g_ws_seen.last_gte_stamp) < patience)) return true;
    return ws_stamp_is_valid(u32(g_ws_seen.last_tag_stamp));
}

namespace {

bool is_surely_3d() {
    const WidescreenModel& w = g_ws;
    if (is_world_scene() || split_is_shown_whole()) return true;
    if (w.full_2d || is_forced()) return true;
    if (g_ws_seen.painting.verdict.is_room) return false;
    if (w.gte_game_mode_cfg) return true;
    if (ws_backdrop_ends_at_edges()) return false;
    constexpr u32 RECENT = 6;
    const u32 now = ws_frame();
    auto& latch = g_ws_seen.latch;
    if (i32(now - latch.asked) < 0) latch.is_3d = false; // another state was loaded
    latch.asked = now;
    if (now - u32(g_ws_seen.sust_ovh_stamp) <= RECENT) {
        latch.is_3d = true;
        latch.sure = now;
        return true;
    }
    return latch.is_3d && (ws_stamp_is_valid(u32(g_ws_seen.last_world3d_stamp)) || now - latch.sure <= RECENT);
}

// Returns 1 if the picture is shown as 4:3. Some scenes look flat for a moment. If the title recognizes such a scene, the
// picture keeps its previous shape.
int keep_or_settle(bool is_43) {
    const WidescreenModel& w = g_ws;
    if (w.mode != WS_NATIVE_WIDE || !w.retained_scene) return is_43;
    auto& hold = g_ws_seen.hold;
    if (ws_movie_plays()) {
        hold = {true, true, false, 0};
        return 1;
    }
    enum { BEGINS = 1, GOES_ON = 2 };
    const u32 display = g_gpu.display_area_y << 10 | g_gpu.display_area_x;
    const int answer = w.retained_scene();
    if (answer == BEGINS) {
        hold.is_retained = true;
        hold.display = display;
    } else if (answer != GOES_ON || display != hold.display) {
        hold.is_retained = false;
    }
    if (hold.is_retained && hold.is_valid) return hold.is_43;
    hold.is_valid = true;
    hold.is_43 = is_43;
    return is_43;
}

} // namespace

bool ws_movie_plays() {
    auto& movie = g_ws_seen.movie;
    if (movie.frame != ws_frame()) movie = {ws_frame(), mdec_recently_active(30)};
    return movie.plays || gpu_display_is_depth24();
}

int gpu_ws_present_native_43() {
    const WidescreenModel& w = g_ws;
    if (w.mode == WS_OFF) return 0;
    if (w.native_scene && w.native_scene()) return 1;
    // In a split screen, each player's view ends in the middle of the picture. There is nothing to show beyond that.
    if (w.mode == WS_NATIVE_WIDE && !w.local_viewport_cfg && ws_split_is_live()) return 1;
    const bool is_3d = ws_shows_signs_of_3d() && is_surely_3d();
    if (!is_3d) g_ws_seen.latch.is_3d = false;
    if (is_3d && (w.mode != WS_NATIVE_WIDE || !w.retained_scene)) return ws_movie_plays();
    return keep_or_settle(!is_3d);
}

void psx_ws_note_gte_project(int vertices) {
    WidescreenSeen& seen = g_ws_seen;
    const i32 frame = i32(ws_frame());
    if (frame != seen.gte_frame) {
        seen.gte_prev_verts = seen.gte_frame + 1 == frame ? seen.gte_count : 0;
        seen.gte_frame = frame;
        seen.gte_count = 0;
    }
    seen.gte_count += vertices;
    seen.painting.is_projected = true;
    if (g_ws.gte_game_mode_cfg && seen.gte_count >= 3) seen.last_gte_stamp = frame;
    if (seen.gte_count < 48 || seen.last_world3d_stamp == frame) return;
    if (seen.last_world3d_stamp + 1 == frame) seen.sust_world3d_stamp = frame;
    seen.last_world3d_stamp = frame;
}

void gpu_ws_set_gte_game_mode(int on) { g_ws.gte_game_mode_cfg = on != 0; }
void gpu_ws_set_full_2d(int on) { g_ws.full_2d = on != 0; }
void gpu_ws_set_gameplay_state_gate(u32 address, const u32* values, int count) { g_ws.gameplay.set(address, values, count); }
bool (*g_ws_is_locked)() = [] { return false; };
void gpu_ws_set_native_scene_predicate(int (*predicate)()) {
    if (!g_ws_is_locked()) g_ws.native_scene = predicate;
}
void psx_mod_set_world_scene_predicate(int (*predicate)()) {
    if (!g_ws_is_locked()) g_ws.world_scene = predicate;
}
void psx_mod_set_retained_scene_predicate(int (*predicate)()) {
    if (g_ws_is_locked()) return;
    g_ws_seen.hold = {};
    g_ws.retained_scene = predicate;
}
