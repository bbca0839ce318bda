// Finds the precise positions of vertices in drawing commands.
#include "runtime/precision/precision_local.h"

#include "runtime/gte/enhancements.h"

namespace {

constexpr u32 NO_ADDRESS = 0xFFFFFFFF;

struct Candidate {
    i64 at[2];
    bool loose[2];
    u16 depth;
    bool beyond; // true if the position may be far from the guest word (PGXP_UNCLAMPED)
    int source;  // 0 no note, 1 a note for the same place on the screen, 2 the vertex's own note
};

enum class Outcome { FOUND, NONE, IMPLAUSIBLE, TOO_FAR };

// Finds the precise position of a vertex that was rounded to `pixel`. With `probe`, no counter changes.
Outcome find(u32 address, u32 word, const i32 pixel[2], bool probe, Candidate& c) {
    c = {};
    const PGXPValue& note = g_notes.enabled && address != NO_ADDRESS ? note_at(address) : NO_NOTE;
    constexpr u16 BOTH = PGXP_X_VALID | PGXP_Y_VALID;
    if (is_current(note) && (note.flags & BOTH)) {
        if (note.value == word && (note.flags & BOTH) == BOTH)
            c = {{note.x16, note.y16},
                 {bool(note.flags & PGXP_X_LOOSE), bool(note.flags & PGXP_Y_LOOSE)},
                 u16(note.flags & PGXP_Z_VALID ? note.z : 0),
                 g_notes.preserve_projection && (note.flags & PGXP_UNCLAMPED),
                 2};
        else if (!probe)
            g_notes.stats.value_mismatch++;
    }
    if (!c.source && pgxp_position_fallback()) {
        i32 x, y;
        const auto look = probe ? gte_geometry_correction_lookup_probe : gte_geometry_correction_lookup;
        if (look(word, &x, &y)) c = {{x, y}, {}, 0, false, 1};
    }
    if (!c.source) return Outcome::NONE;

    for (int side : {0, 1}) {
        const i32 half = half_of(word, side), wrapped = i32(u32(half) << 21) >> 21;
        if (pixel[side] == wrapped && half != wrapped) c.at[side] += i64(pixel[side] - half) * PIXEL;
        const int sign = pixel[side] < 0 ? 3 : 0;
        const bool wide =
            g_notes.preserve_projection && pixel[side] >= -1023 && pixel[side] <= 1022 && (half >> 11 & 3) == sign;
        if (!c.beyond && !is_plausible(c.at[side], pixel[side], c.loose[side], wide)) return Outcome::IMPLAUSIBLE;
    }
    for (int side : {0, 1})
        if (g_notes.tolerance >= 0 && distance(c.at[side], pixel[side]) > g_notes.tolerance) return Outcome::TOO_FAR;
    return Outcome::FOUND;
}

} // namespace

int pgxp_get_precise_vertex(u32 address, u32 word, i32 x, i32 y, i32* x16, i32* y16, u16* depth) {
    PGXPStats& stats = g_notes.stats;
    stats.lookups++;
    u32* number = g_notes.enabled && address != NO_ADDRESS ? pgxp_word(address) : nullptr;
    if (number && *number) {
        // The usual case: the position is inside its pixel, and needs no further checks.
        const PGXPValue& v = note(*number);
        constexpr u16 BOTH = PGXP_X_VALID | PGXP_Y_VALID;
        if (is_current(v) && v.value == word && (v.flags & BOTH) == BOTH && v.x16 >> 16 == x && v.y16 >> 16 == y) {
            *x16 = v.x16;
            *y16 = v.y16;
            *depth = v.flags & PGXP_Z_VALID ? v.z : 0;
            stats.dataflow_hit++;
            stats.w_valid += *depth != 0;
            keep_in_use(number);
            return 2;
        }
    }
    Candidate c;
    const i32 pixel[2] = {x, y};
    const Outcome outcome = find(address, word, pixel, false, c);
    *depth = 0;
    if (outcome != Outcome::FOUND) {
        stats.native++;
        *x16 = x * PIXEL;
        *y16 = y * PIXEL;
        if (outcome == Outcome::IMPLAUSIBLE) stats.trunc_reject++;
        if (outcome != Outcome::TOO_FAR) return 0;
        stats.tolerance_reject++;
        *depth = c.source == 2 ? c.depth : 0;
        if (*depth) stats.depth_only++;
        return 0;
    }
    (c.source == 2 ? stats.dataflow_hit : stats.fallback_hit)++;
    if (c.depth) stats.w_valid++;
    *x16 = i32(c.at[0]);
    *y16 = i32(c.at[1]);
    *depth = c.depth;
    if (c.source == 2) keep_in_use(number);
    return c.source;
}

int pgxp_probe_precise_vertex(u32 address, u32 word, i32 x, i32 y) {
    Candidate c;
    const i32 pixel[2] = {x, y};
    return find(address, word, pixel, true, c) == Outcome::FOUND ? c.source : 0;
}

float pgxp_get_unclamped_depth(u32 address, u32 word) {
    if (!g_pgxp_active || !g_notes.preserve_projection) return 0;
    const PGXPValue& note = note_at(address);
    constexpr u16 NEEDED = PGXP_Z_VALID | PGXP_UNCLAMPED;
    if (!is_current(note) || note.value != word || (note.flags & NEEDED) != NEEDED) return 0;
    return note.projection[2];
}
