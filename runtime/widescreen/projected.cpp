// Remembers where the geometry engine has put vertices. If all corners of a shape are at such positions, the shape belongs to
// the scene, even if it is flat.
#include "runtime/widescreen/surface.h"
#include "runtime/widescreen/ui_groups.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

// There is one bit for each position in the largest possible picture. Positions outside of it wrap around.
constexpr u32 COLUMNS = 1024, ROWS = 512;
struct Places {
    u64 words[COLUMNS * ROWS / 64];
    static u32 index(u32 xy) { return (xy >> 16) % ROWS * COLUMNS + xy % COLUMNS; }
    void add(u32 xy) { words[index(xy) / 64] |= 1ull << index(xy) % 64; }
    bool has(u32 xy) const { return words[index(xy) / 64] >> index(xy) % 64 & 1; }
};
// The positions since the last drawing list was sent, and the positions before that. Both are needed, because the game may
// already be working on the next list.
struct {
    Places lists[2];
    u32 latest;
    bool is_sent, is_used;
} s_projected;

} // namespace

void ws_note_projected(const u32* vertices, int count) {
    if (!g_ws_ui.squash && !g_ws_ui.corners && !ws_needs_projected_places()) return;
    if (std::exchange(s_projected.is_sent, false)) {
        s_projected.latest ^= 1;
        memset(&s_projected.lists[s_projected.latest], 0, sizeof(Places));
    }
    s_projected.is_used = true;
    std::for_each_n(vertices, count, [](u32 xy) { s_projected.lists[s_projected.latest].add(xy); });
}

void ws_projected_are_sent() { s_projected.is_sent = true; }

bool ws_is_projected(const u32* corners, int count) {
    const auto has_all = [&](const Places& list) {
        return std::all_of(corners, corners + count, [&](u32 xy) { return list.has(xy); });
    };
    return std::any_of(std::begin(s_projected.lists), std::end(s_projected.lists), has_all);
}

bool ws_polygon_is_projected() {
    const WidescreenShape shape = ws_shape_of(g_gpu.gp0_cmd_buf);
    return ws_is_projected(shape.places, shape.corners);
}

void ws_forget_projected() {
    if (s_projected.is_used) memset(&s_projected, 0, sizeof s_projected);
}

void ws_note_projected_places(std::vector<u8>& moment) {
    moment.resize(s_projected.is_used ? sizeof s_projected : 0);
    if (!moment.empty()) memcpy(moment.data(), &s_projected, sizeof s_projected);
}

void ws_return_to_projected_places(const std::vector<u8>& moment) {
    if (moment.empty()) return ws_forget_projected();
    memcpy(&s_projected, moment.data(), sizeof s_projected);
}
