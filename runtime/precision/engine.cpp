// The geometry engine's part of precise geometry. It notes each position before the position is rounded.
#include "runtime/precision/precision_local.h"

#include <algorithm>

namespace {

enum EngineRegister { IR0 = 8, SXY0 = 12, SXY1, SXY2, SXYP, MAC0 = 24, MAC1 };

void push(u32 latest) {
    u32* gte = g_notes.reg.gte;
    gte[SXY0] = gte[SXY1];
    gte[SXY1] = gte[SXY2];
    gte[SXY2] = gte[SXYP] = latest;
}

// Returns the note that was pushed last, so that more can be added to it.
PGXPValue& pushed() { return g_notes.notes[g_notes.reg.gte[SXY2] % NOTES]; }

// Returns whether the position may have been corrected by some pixels. That happens to positions inside the screen's limits
// when projection is preserved.
bool in_wide_window(i32 pixel) { return g_notes.preserve_projection && pixel >= -1023 && pixel <= 1022; }

} // namespace

void pgxp_gte_push_sxy(i32 x16, i32 y16, u16 depth, u32 sxy) {
    if (!g_pgxp_active) return;
    g_notes.stats.produced++;
    PGXPValue& v = next_note();
    v.x16 = x16;
    v.y16 = y16;
    v.z = depth;
    v.flags = PGXP_X_VALID | PGXP_Y_VALID | (depth ? PGXP_Z_VALID : 0);
    v.value = sxy;
    v.generation = g_notes.now;
    push(g_notes.latest);
}

void pgxp_gte_mark_unclamped(u32 depth) {
    if (!g_pgxp_active) return;
    pushed().flags |= PGXP_UNCLAMPED;
    pushed().projection[2] = float(depth);
}

void pgxp_gte_set_projection(const float projection[4]) {
    if (!g_pgxp_active || !g_notes.projection_tracking) return;
    pushed().flags |= PGXP_PROJECTION;
    std::copy_n(projection, 4, pushed().projection);
}

int pgxp_project_precise(i64 mac1, i64 mac2, i64 mac3, int shift, int ir1, int ir2, int sz3, u32 plane, int ofx, int ofy,
                         i64 x_num, i64 x_den, i32* x16, i32* y16) {
    const i64 depth = mac3 >> 12, x = mac1 >> 12, y = mac2 >> 12;
    if (shift != 12 || x_den <= 0 || depth <= 0) return 0;
    constexpr i64 LIMIT = i64(1) << 43; // the engine's sums have 44 bits, including the sign
    const auto fits = [](i64 v) { return v >= -LIMIT && v < LIMIT; };
    int result = 1;
    if (ir1 != x || ir2 != y || depth > 0xFFFF) {
        if (!g_notes.preserve_projection || !fits(mac1) || !fits(mac2) || !fits(mac3)) return 0;
        if (ir1 != std::clamp<i64>(x, -0x8000, 0x7FFF) || ir2 != std::clamp<i64>(y, -0x8000, 0x7FFF)) return 0;
        result = 2;
    }
    if (sz3 != std::min<i64>(depth, 0xFFFF) || plane >= 2 * depth) return 0;
    const double scale = double(plane) * PIXEL / double(mac3);
    const auto place = [](double at) { return at < -268435456.0 ? -0x10000000 : i32(std::floor(std::min(at, 268435455.0))); };
    *x16 = place(double(mac1) * scale * double(x_num) / double(x_den) + ofx);
    *y16 = place(double(mac2) * scale + ofy);
    return result;
}

int pgxp_ppp_accept(i32 x16, i32 y16, u32 sxy) {
    const i32 sx = half_of(sxy, 0), sy = half_of(sxy, 1);
    const bool ok = is_plausible(x16, sx, false, in_wide_window(sx)) && is_plausible(y16, sy, false, in_wide_window(sy));
    (ok ? g_notes.stats.ppp_produced : g_notes.stats.ppp_window_fallback)++;
    return ok;
}

void pgxp_gte_reg_written(u32 reg, u32) {
    if (g_notes.suppress || reg > 31) return;
    if (reg == SXYP) return push(0);
    g_notes.reg.gte[reg] = 0;
    if (reg == SXY2) g_notes.reg.gte[SXYP] = g_notes.reg.gte[SXY2];
}

void pgxp_gte_op_end(u32 command) {
    enum : u32 { NCLIP = 6, MVMVA = 18, AVSZ3 = 45, AVSZ4 = 46 };
    PGXPScalar* scalars = g_notes.reg.gte_s;
    scalars[MAC0].generation = 0;
    if (command == NCLIP || command == MVMVA || command == AVSZ3 || command == AVSZ4) return;
    for (int i = 0; i < 4; i++) scalars[IR0 + i].generation = 0;
    for (int i = 0; i < 3; i++) scalars[MAC1 + i].generation = 0;
}

// --- Matrix times vector, on exact numbers ---

namespace {

struct Exact {
    double value;
    bool precise;
};

// Returns the exact value of a 16-bit element in one half of a register. If it is unknown, returns the register's own value.
Exact element(const PGXPValue& note, int side, i16 live) {
    const i32 precise = precise_half(note, side);
    const bool known = is_current(note) && (note.flags & HALF_VALID[side]) && half_of(note.value, side) == live &&
                       is_plausible(precise, live, note.flags & HALF_LOOSE[side], false);
    if (known) return {double(precise) / PIXEL, true};
    return {double(live), false};
}

// Returns the exact value of a register that holds one number. It is in `scalar`, or in the low half of `note`. If neither is
// valid, returns the register's own value.
Exact number(const PGXPScalar& scalar, const PGXPValue& note, i32 live) {
    if (is_current(scalar, u32(live))) return {scalar.exact, true};
    const bool is_half = is_current(note) && note.value == u32(live) && (note.flags & PGXP_Y_VALID) && live == i16(live) &&
                         note.y16 >> 16 == half_of(u32(live), 1);
    if (is_half) return element(note, 0, i16(live));
    return {double(live), false};
}

} // namespace

void pgxp_gte_mvmva(const PGXPMvmva* op) {
    if (!g_pgxp_active) return;
    RegisterNotes& r = g_notes.reg;
    Exact matrix[9], vector[3], term[3];
    bool precise = false;
    const bool takes_part = g_notes.cpu_mode && op->matrix < 3 && op->translation != 2;
    if (takes_part) {
        for (int i = 0; i < 9; i++) {
            matrix[i] = element(note(r.gtc[8 * op->matrix + u32(i) / 2]), i & 1, op->operands[i]);
            precise |= matrix[i].precise;
        }
        for (u32 i = 0; i < 3; i++) {
            const i16 live = op->operands[9 + i];
            vector[i] = op->vector == 3 ? number(r.gte_s[IR0 + 1 + i], note(r.gte[IR0 + 1 + i]), live)
                                        : element(note(r.gte[2 * op->vector + i / 2]), i & 1, live);
            precise |= vector[i].precise;
            const u32 reg = (op->translation == 0 ? 5 : 13) + i;
            term[i] = {0, false};
            if (op->translation < 2) term[i] = number(r.gtc_s[reg], note(r.gtc[reg]), i32(op->terms[i] >> 12));
            precise |= term[i].precise;
        }
    }
    for (u32 i = 0; i < 3; i++) {
        r.gte[IR0 + 1 + i] = r.gte[MAC1 + i] = 0;
        r.gte_s[IR0 + 1 + i] = r.gte_s[MAC1 + i] = {};
    }
    if (!precise) return;
    for (u32 row = 0; row < 3; row++) {
        if (op->flag & ((1u << 30 | 1u << 27) >> row)) continue;
        i64 whole = op->terms[row];
        double exact = term[row].value * 4096;
        for (int i = 0; i < 3; i++) {
            whole += i64(op->operands[3 * row + u32(i)]) * op->operands[9 + i];
            exact += matrix[3 * row + u32(i)].value * vector[i].value;
        }
        if (i32(whole >> op->shift) != i32(op->mac[row])) continue;
        if (op->shift) exact /= 4096;
        r.gte_s[MAC1 + row] = {exact, op->mac[row], g_notes.now};
        if (!(op->flag & (1u << 24 >> row)) && op->ir[row] == op->mac[row])
            r.gte_s[IR0 + 1 + row] = {exact, op->ir[row], g_notes.now};
    }
}

// --- Queries about the latest positions ---

int pgxp_gte_nclip_precise(const u32 sxy[3], i64* area) {
    if (!g_pgxp_active) return 0;
    i64 at[3][2];
    for (int i = 0; i < 3; i++) {
        const PGXPValue& v = note(g_notes.reg.gte[SXY0 + i]);
        constexpr u16 BOTH = PGXP_X_VALID | PGXP_Y_VALID;
        if (!is_current(v) || (v.flags & BOTH) != BOTH || v.value != sxy[i]) return 0;
        const bool beyond = g_notes.preserve_projection && (v.flags & PGXP_UNCLAMPED);
        for (int side : {0, 1}) {
            const i32 precise = precise_half(v, side), pixel = half_of(sxy[i], side);
            const bool loose = v.flags & HALF_LOOSE[side];
            if (!beyond && !is_plausible(precise, pixel, loose, in_wide_window(pixel))) return 0;
            if (g_notes.tolerance >= 0 && distance(precise, pixel) > g_notes.tolerance) return 0;
            at[i][side] = precise;
        }
    }
    g_notes.stats.nclip_precise++;
    *area = (at[1][0] - at[0][0]) * (at[2][1] - at[0][1]) - (at[1][1] - at[0][1]) * (at[2][0] - at[0][0]);
    return 1;
}

int pgxp_get_gte_sxy_checked(u32 index, u32 value, int check, i32* x16, i32* y16) {
    constexpr u16 BOTH = PGXP_X_VALID | PGXP_Y_VALID;
    if (index > 3) return 0;
    const PGXPValue& v = note(g_notes.reg.gte[SXY0 + index]);
    if (!is_current(v) || (v.flags & BOTH) != BOTH || (check && v.value != value)) return 0;
    *x16 = v.x16;
    *y16 = v.y16;
    return 1;
}
int pgxp_get_gte_sxy(u32 index, i32* x16, i32* y16) { return pgxp_get_gte_sxy_checked(index, 0, 0, x16, y16); }

static int copy_projection(const PGXPValue& v, u32 value, float out[4]) {
    constexpr u16 WHOLE = PGXP_X_VALID | PGXP_Y_VALID | PGXP_PROJECTION;
    if (!g_notes.enabled || !g_notes.projection_tracking) return 0;
    if (!is_current(v) || v.value != value || (v.flags & WHOLE) != WHOLE) return 0;
    std::copy_n(v.projection, 4, out);
    return 1;
}
int pgxp_get_gte_projection(u32 index, u32 value, float out[4]) {
    return copy_projection(note(index < 4 ? g_notes.reg.gte[SXY0 + index] : 0), value, out);
}
int pgxp_load_projection(u32 address, u32 word, float out[4]) { return copy_projection(note_at(address), word, out); }

// --- Through memory ---

void pgxp_store_gte_reg(u32 address, u32 reg) {
    u32* word = g_pgxp_active && reg <= 31 ? pgxp_word(address) : nullptr;
    if (!word) return;
    g_notes.stats.swc2_stores += g_notes.reg.gte[reg] != 0;
    set_word(word, g_notes.reg.gte[reg]);
}

int pgxp_store_flagged_gte_sxy(u32 address, u32 reg, u32 live, u32 stored) {
    if (!g_pgxp_active || reg < SXY0 || reg > SXYP || (address & 3) || ((live ^ stored) & 0x07FF07FF)) return 0;
    PGXPValue v = note(g_notes.reg.gte[reg]);
    constexpr u16 WHOLE = PGXP_X_VALID | PGXP_Y_VALID | PGXP_Z_VALID;
    if (!is_current(v) || v.value != live || !v.z || (v.flags & WHOLE) != WHOLE) return 0;
    const i64 x = v.x16 + i64(half_of(stored, 0) - half_of(live, 0)) * PIXEL;
    const i64 y = v.y16 + i64(half_of(stored, 1) - half_of(live, 1)) * PIXEL;
    u32* word = pgxp_word(address);
    if (x != i32(x) || y != i32(y) || !word) return 0;
    v.x16 = i32(x);
    v.y16 = i32(y);
    v.value = stored;
    set_word(word, new_note(v));
    return 1;
}

int pgxp_load_precise_word(u32 address, u32 live, i32* x16, i32* y16, u16* depth) {
    if (!g_notes.enabled) return 0;
    PGXPStats& stats = g_notes.stats;
    stats.word_lookups++;
    const PGXPValue& v = note_at(address);
    constexpr u16 BOTH = PGXP_X_VALID | PGXP_Y_VALID;
    const auto miss = [&](u64& counter, u8 kind) {
        counter++;
        note_miss(kind, address, live, v);
        return 0;
    };
    if (!is_current(v)) return miss(stats.word_untracked, 1);
    if (v.value != live) return miss(stats.word_mismatch, 2);
    if ((v.flags & BOTH) != BOTH) return miss(stats.word_partial, 3);
    *x16 = v.x16;
    *y16 = v.y16;
    *depth = v.flags & PGXP_Z_VALID ? v.z : 0;
    if (!*depth) return miss(stats.word_no_z, 4);
    stats.word_hit++;
    keep_in_use(pgxp_word(address));
    return 1;
}
