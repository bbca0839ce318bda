// Updates the widescreen engine when a frame ends, when a state is loaded, and when the game goes back to an earlier moment.
#include "runtime/gpu/gpu.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/cull.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/tags.h"
#include "runtime/widescreen/ui_groups.h"

#include <cstring>

static struct {
    u64 frame = ~0ull - 1000; // frame in which the last state was loaded
    u32 display;              // position in VRAM of the picture that is shown
    u32 flips;                // how often another picture was shown since the state was loaded
} s_loaded;

static u32 display_place() { return g_gpu.display_area_y << 10 | g_gpu.display_area_x; }

void ws_vblank() {
    if (const u32 display = display_place(); display != s_loaded.display) {
        s_loaded.display = display;
        s_loaded.flips++;
    }
    ws_split_vblank();
    if (g_ws_on) {
        ws_judge_painting();
        ws_find_kept_shapes();
    }
    psx_ws_dbg_gate_frame_snapshot();
    ws_find_culls();
}

void ws_reset() {
    g_ws_seen = WidescreenSeen();
    ws_forget_tags();
    ws_forget_ui_groups();
    ws_forget_projected();
    ws_display_starts_at(i32(g_gpu.display_area_x));
    ws_nw_sync_target();
}

// --- Another state ---

// Keeps the kind of scene until there are signs of another kind. Otherwise the picture would jump with every step of a rewind.
void ws_state_was_loaded() {
    ws_forget_tags();
    ws_forget_ui_groups();
    ws_forget_projected();
    ws_display_starts_at(i32(g_gpu.display_area_x));
    if (g_ws_on) ws_nw_sync_target();
    if (!ws_picture_is_stale())
        // A wait that has already begun isn't restarted. Otherwise nothing would be shown while the player is rewinding.
        s_loaded = {g_frame_count, display_place(), 0};
}

// Returns true if the picture may still be incomplete after a state was loaded. When the state was saved, the game was drawing
// one picture and writing the drawing list of the next one, so only the third picture is complete. Games with a single buffer
// never flip, so the wait also ends after PATIENCE.
bool ws_picture_is_stale() {
    constexpr u32 PATIENCE = 10; // frames
    return s_loaded.flips < 3 && g_frame_count - s_loaded.frame < PATIENCE;
}

// --- An earlier moment ---

void ws_note_moment(WidescreenMoment& moment) {
    if (!g_ws_on) {
        moment = {};
        return;
    }
    moment.frame = ws_frame();
    const auto copy = [](std::vector<u8>& to, const void* from, size_t size) {
        to.resize(size);
        if (size) memcpy(to.data(), from, size);
    };
    copy(moment.seen, &g_ws_seen, sizeof g_ws_seen);
    copy(moment.tags, &g_ws_tags, g_ws_tags.used ? sizeof g_ws_tags : 0);
    ws_note_ui_groups(moment.ui_groups);
    ws_note_projected_places(moment.projected);
}

void ws_return_to(const WidescreenMoment& moment) {
    if (moment.seen.empty()) return;
    memcpy(&g_ws_seen, moment.seen.data(), sizeof g_ws_seen);
    g_ws_seen.frame_offset = u32(g_frame_count) - moment.frame;
    if (moment.tags.empty())
        ws_forget_tags();
    else
        memcpy(&g_ws_tags, moment.tags.data(), sizeof g_ws_tags);
    ws_return_to_ui_groups(moment.ui_groups);
    ws_return_to_projected_places(moment.projected);
    if (g_ws_on) ws_nw_sync_target();
}
