// What the files of precise geometry share: all notes, and the rules for trusting them.
#pragma once

#include "runtime/precision/precision.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

constexpr u32 RAM_SLOTS = 0x440000, SCRATCH_SLOTS = 256; // words of RAM, mods' memory and expansion; scratchpad
constexpr int PGXP_HI = 32, PGXP_LO = 33;                // behind the general registers
constexpr i32 PIXEL = 0x10000;

// A processor's number with its fraction, beside the register that holds the integer.
struct PGXPScalar {
    double exact;
    u32 raw, generation;
};

struct RegisterNotes {
    PGXPValue gpr[34], gte[32], gtc[32];
    PGXPScalar gpr_s[34], gte_s[32], gtc_s[32];
};

struct PrecisionNotes {
    PGXPValue* ram; // allocated when first enabled, then kept
    PGXPValue scratch[SCRATCH_SLOTS];
    RegisterNotes reg;
    u32 now = 1; // generation; a step forward makes all notes worthless
    bool enabled, cpu_mode, projection_tracking, preserve_projection;
    bool deferred_invalidate; // asked for while suppressed
    int suppress, checkpoint_depth;
    float tolerance = 0.5f;
    PGXPStats stats;
};
extern PrecisionNotes g_notes;

inline bool is_current(const PGXPValue& v) { return v.generation == g_notes.now; }
inline bool is_current(const PGXPScalar& s, u32 live) { return s.generation == g_notes.now && s.raw == live; }
inline PGXPValue unknown(u32 word) { return {0, 0, 0, 0, word, g_notes.now, {}}; }

// The note of a memory word; null where there is none.
PGXPValue* note_at(u32 address);
PGXPValue* note_to_change(u32 address); // the same; a checkpoint keeps what it was

// --- A word has two halves: 0 holds x, 1 holds y ---
constexpr u16 HALF_VALID[2] = {PGXP_X_VALID, PGXP_Y_VALID}, HALF_LOOSE[2] = {PGXP_X_LOOSE, PGXP_Y_LOOSE};
inline i32 half_of(u32 word, int side) { return i16(word >> 16 * side); }
inline i32 precise_half(const PGXPValue& v, int side) { return side ? v.y16 : v.x16; }
inline void set_half(PGXPValue& v, int side, i32 precise, bool loose) {
    (side ? v.y16 : v.x16) = precise;
    v.flags = u16((v.flags & ~HALF_LOOSE[side]) | HALF_VALID[side] | (loose ? HALF_LOOSE[side] : 0));
}
inline bool has_half(const PGXPValue& v, u32 live, int side) {
    return is_current(v) && (v.flags & HALF_VALID[side]) && !(v.flags & PGXP_UNCLAMPED) &&
           half_of(v.value, side) == half_of(live, side);
}
inline bool has_depth(const PGXPValue& v, u32 live) {
    constexpr u16 WHOLE = PGXP_X_VALID | PGXP_Y_VALID | PGXP_Z_VALID;
    return is_current(v) && v.value == live && (v.flags & (WHOLE | PGXP_UNCLAMPED)) == WHOLE && v.z;
}

// The word's value moved on: halves that didn't keep their positions.
void follow_word(PGXPValue& v, u32 word);

// Whether `precise` can be what was rounded to `pixel`. `wide`: the position may have been corrected by some pixels.
inline bool is_plausible(i64 precise, i32 pixel, bool loose, bool wide) {
    const i64 off = precise - i64(pixel) * PIXEL;
    if (loose) return off > -PIXEL && off < 2 * PIXEL;
    if (wide) return off > -4 * PIXEL && off < 5 * PIXEL;
    return precise >> 16 == pixel;
}
// How far it lies outside the pixel, in pixels: the engine rounds down, so that a right position may be anywhere inside.
inline double distance(i64 precise, i32 pixel) {
    const double off = double(precise) / PIXEL - pixel;
    return std::max({-off, off - 1, 0.0});
}

void note_store(u8 kind, u32 reg, const PGXPValue* before, u32 address, u32 value, const PGXPValue& now);
void note_miss(u8 kind, u32 address, u32 live, const PGXPValue* note);
