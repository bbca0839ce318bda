// Geometry engine: finds precise positions by their place on the screen, for vertices that lost their own position on the way
// to the GPU.
#include "runtime/gte/view.h"

#include "runtime/gpu/gpu.h"
#include "runtime/gpu/precise.h"
#include "runtime/precision/precision.h"

#include <iterator>
#include <memory>
#include <new>

bool g_gte_correction;

namespace {

// A precise position. There is one cell for each pixel of an area of 512 x 256. All other places wrap around, and share these
// cells.
struct Position {
    u16 x, y;                         // fractional parts of the position
    u32 frame : 23, is_ambiguous : 1; // set if the frame had two different positions here
    u32 elsewhere : 8;                // identifies the place, among those that share the cell
};
constexpr u32 ROW = 512, ROWS = 256;
// Number of frames for which a position stays valid. A drawing list may be older than the frame that the guest works on.
constexpr u32 FRESH_FRAMES = 4;
struct Positions {
    Position cells[ROW * ROWS] = {};
    // Added to the frame number. Raising it makes all earlier entries stale.
    u32 skipped = FRESH_FRAMES + 1;
};
std::unique_ptr<Positions> s_positions, s_checkpoint;
bool s_is_checkpoint_whole;
struct {
    u32 lookups, hits, stale, ambiguous;
} s_counts;

constexpr u32 FRAMES = (1 << 23) - 1;
u32 frame_now() { return (u32(g_frame_count) + s_positions->skipped) & FRAMES; }

// Positions that aren't in their cells yet. Cells are far apart in memory, so positions are collected until there are enough,
// or until one is looked up. Then all their cells are prefetched together.
struct Waiting {
    u32 sxy;
    u16 x, y;
    u32 frame;
} s_waiting[256];
u32 s_waiting_count;

struct Place {
    i32 x, y;
    explicit Place(u32 sxy) : x(i16(sxy)), y(i16(sxy >> 16)) {}
    bool is_inside() const { return x >= -1024 && x < 1024 && y >= -1024 && y < 1024; }
    Position& cell() const { return s_positions->cells[u32(y) % ROWS * ROW + u32(x) % ROW]; }
    u32 elsewhere() const { return (u32(x) / ROW % 4) << 3 | (u32(y) / ROWS % 8); }
};

void enter(const Waiting& w) {
    const Place place(w.sxy);
    Position& p = place.cell();
    const u32 elsewhere = place.elsewhere();
    if (p.frame != w.frame || p.elsewhere != elsewhere)
        p = {w.x, w.y, w.frame, false, elsewhere};
    else if (p.x != w.x || p.y != w.y)
        p.is_ambiguous = true;
}

void enter_all() {
    for (u32 i = 0; i < s_waiting_count; i++) __builtin_prefetch(&Place(s_waiting[i].sxy).cell(), 1);
    for (u32 i = 0; i < s_waiting_count; i++) enter(s_waiting[i]);
    s_waiting_count = 0;
}

int look_up(u32 sxy, i32* x, i32* y, bool counts) {
    const Place place(sxy);
    if (g_gte_speculative || !g_gte_correction || !place.is_inside()) return 0;
    enter_all();
    const Position& p = place.cell();
    s_counts.lookups += counts;
    const bool stale = p.elsewhere != place.elsewhere() || ((frame_now() - p.frame) & FRAMES) > FRESH_FRAMES;
    if (stale || p.is_ambiguous) {
        (stale ? s_counts.stale : s_counts.ambiguous) += counts;
        return 0;
    }
    s_counts.hits += counts;
    *x = place.x * 65536 + p.x;
    *y = place.y * 65536 + p.y;
    return 1;
}

} // namespace

void gte_geometry_correction_set(int on) {
    if (on && !s_positions) s_positions.reset(new (std::nothrow) Positions());
    g_gte_correction = on && s_positions;
    s_counts = {};
    gte_next_generation();
    gpu_pgxp_rederive_enable();
}
int gte_geometry_correction_enabled() { return g_gte_correction; }
u32 gte_geometry_correction_hits() { return s_counts.hits; }

void gte_geometry_correction_stats(u32* lookups, u32* hits, u32* generation_misses, u32* ambiguous_misses) {
    if (lookups) *lookups = s_counts.lookups;
    if (hits) *hits = s_counts.hits;
    if (generation_misses) *generation_misses = s_counts.stale;
    if (ambiguous_misses) *ambiguous_misses = s_counts.ambiguous;
}

int gte_geometry_correction_lookup(u32 sxy, i32* x, i32* y) { return look_up(sxy, x, y, true); }
int gte_geometry_correction_lookup_probe(u32 sxy, i32* x, i32* y) { return look_up(sxy, x, y, false); }

// Only the fractions are stored, because the whole pixels are the same as in `sxy`. They differ if `sxy` was clamped to the
// screen's limits, so such positions are left out.
void gte_note_position(u32 sxy, i32 x, i32 y) {
    const Place place(sxy);
    const bool is_inside = place.x >= -1023 && place.x <= 1022 && place.y >= -1023 && place.y <= 1022;
    if (!g_gte_correction || g_gte_speculative || !is_inside || !pgxp_position_fallback()) return;
    s_waiting[s_waiting_count++] = {sxy, u16(x), u16(y), frame_now()};
    if (s_waiting_count == std::size(s_waiting)) enter_all();
}

void gte_forget_positions() {
    if (s_positions) s_positions->skipped += FRESH_FRAMES + 1;
}

void gte_positions_checkpoint() {
    if (s_positions && !s_checkpoint) s_checkpoint.reset(new (std::nothrow) Positions());
    s_is_checkpoint_whole = s_positions && s_checkpoint;
    if (s_positions) enter_all();
    if (s_is_checkpoint_whole) *s_checkpoint = *s_positions;
}

bool gte_positions_rollback() {
    s_waiting_count = 0;
    if (s_is_checkpoint_whole) *s_positions = *s_checkpoint;
    return s_is_checkpoint_whole || !s_positions;
}
