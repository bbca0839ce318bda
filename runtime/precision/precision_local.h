// Declarations that the files of precise geometry share: the notes, and the rules for trusting them.
#pragma once

#include "runtime/precision/precision.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

constexpr int PGXP_HI = 32, PGXP_LO = 33; // these follow the general registers
constexpr i32 PIXEL = 0x10000;

// The exact value of a register that holds only an integer.
struct PGXPScalar {
    double exact;
    u32 raw, generation;
};

// The numbers of the notes for the geometry engine's registers, and exact values for all registers.
struct RegisterNotes {
    u32 gte[32], gtc[32];
    PGXPScalar gpr_s[34], gte_s[32], gtc_s[32];
};

struct PrecisionNotes {
    // The latest notes, as a ring of NOTES entries. Allocated when first enabled, and then kept.
    PGXPValue* notes;
    u32 latest; // number of the latest note
    RegisterNotes reg;
    u32 now = 1; // current generation; incremented to invalidate all notes
    bool enabled, cpu_mode, projection_tracking, preserve_projection;
    bool deferred_invalidate; // an invalidation was requested while suppressed
    bool is_recorded;         // stores of words and halfwords are recorded
    int suppress, checkpoint_depth;
    float tolerance = 0.5f;
    PGXPStats stats;
};
extern PrecisionNotes g_notes;

inline bool is_current(const PGXPValue& v) { return v.generation == g_notes.now; }
inline bool is_current(const PGXPScalar& s, u32 live) { return s.generation == g_notes.now && s.raw == live; }
inline PGXPValue unknown(u32 word) { return {0, 0, 0, 0, word, g_notes.now, {}}; }

// Number of notes that are kept, which is enough for some seconds of a busy scene. Notes that are still in use are renewed in
// time (keep_in_use).
constexpr u32 NOTES = 1 << 16;
constexpr PGXPValue NO_NOTE = {};
inline const PGXPValue& note(u32 number) {
    return number && g_notes.latest - number < NOTES ? g_notes.notes[number % NOTES] : NO_NOTE;
}
inline const PGXPValue& note_at(u32 address) {
    const u32* word = g_pgxp_words ? pgxp_word(address) : nullptr;
    return word ? note(*word) : NO_NOTE;
}

// Returns a new note to fill in; g_notes.latest is its number.
inline PGXPValue& next_note() {
    if (!++g_notes.latest) g_notes.latest = 1;
    return g_notes.notes[g_notes.latest % NOTES];
}
// Stores a note and returns its number. Returns 0 and stores nothing if the note has no position.
inline u32 new_note(const PGXPValue& v) {
    if (!(v.flags & (PGXP_X_VALID | PGXP_Y_VALID))) return 0;
    next_note() = v;
    return g_notes.latest;
}

void keep_for_rollback(u32* word);
inline void set_word(u32* word, u32 number) {
    if (*word == number) return;
    if (g_notes.checkpoint_depth) keep_for_rollback(word);
    *word = number;
}

// Renews the note of a word before the note is overwritten. Call whenever the note is used.
inline void keep_in_use(u32* word) {
    if (g_notes.latest - *word > NOTES / 2) set_word(word, new_note(PGXPValue(note(*word))));
}

void update_watchers(); // call after changing cpu_mode, is_recorded or checkpoint_depth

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

// Returns whether `precise` could have been rounded to `pixel`. If `wide` is set, the position may have been corrected by some
// pixels.
inline bool is_plausible(i64 precise, i32 pixel, bool loose, bool wide) {
    const i64 off = precise - i64(pixel) * PIXEL;
    if (loose) return off > -PIXEL && off < 2 * PIXEL;
    if (wide) return off > -4 * PIXEL && off < 5 * PIXEL;
    return precise >> 16 == pixel;
}
// Returns how far the position is outside the pixel, in pixels: 0 anywhere inside, because the engine rounds down.
inline double distance(i64 precise, i32 pixel) {
    const double off = double(precise) / PIXEL - pixel;
    return std::max({-off, off - 1, 0.0});
}

void note_store(u8 kind, u32 reg, const PGXPValue& before, u32 address, u32 value, const PGXPValue& now);
void note_miss(u8 kind, u32 address, u32 live, const PGXPValue& note);
