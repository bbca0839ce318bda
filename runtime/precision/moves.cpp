// Carries notes along with the guest's data: through loads, stores and moves, and in CPU mode through arithmetic as well.
#include "runtime/precision/precision_local.h"

#include "runtime/include/guest_instruction.h"

#include <optional>

extern "C" const PsxPgxpHooks pgxp_hooks_table = {psx_pgxp_load, psx_pgxp_store, psx_pgxp_alu, psx_pgxp_muldiv, psx_pgxp_cop2};

namespace {

bool covers_word(Instruction i, u32 address) {
    switch (i.opcode()) {
    case OP_LWL:
    case OP_SWL: return (address & 3) == 3;
    case OP_LWR:
    case OP_SWR: return (address & 3) == 0;
    }
    return true;
}

const PGXPValue& register_note(u32 reg) { return note(g_pgxp_registers[reg]); }

// Returns the number of a register's note. If both halves of the word have changed, the note is dropped, because not all
// arithmetic is reported.
u32 number_of(u32 reg, u32 live) {
    u32& number = g_pgxp_registers[reg];
    const PGXPValue& v = note(number);
    const u32 changed = v.value ^ live;
    if (!is_current(v) || ((changed & 0xFFFF) && changed >> 16)) number = 0;
    return number;
}

// The value of a register, with its fraction if that is known.
struct Operand {
    double value;
    bool precise;
};
Operand operand(u32 reg, u32 live) {
    const PGXPScalar& scalar = g_notes.reg.gpr_s[reg];
    if (is_current(scalar, live)) return {scalar.exact, true};
    const PGXPValue& v = register_note(reg);
    const bool is_short = live <= 0xFFFF || i32(live) == i16(live);
    if (is_short && has_half(v, live, 0) && has_half(v, live, 1) && v.value == live && v.y16 >> 16 == half_of(live, 1))
        return {double(v.x16) / PIXEL + (live >= 0x8000 && live <= 0xFFFF ? 65536 : 0), true};
    return {double(i32(live)), false};
}

// --- Arithmetic on positions ---

// One half of an operand as a term of a sum, in 16.16 format.
struct HalfTerm {
    i64 value;
    bool precise, loose;
};
HalfTerm half_term(const PGXPValue& v, u32 live, int side) {
    if (has_half(v, live, side)) return {precise_half(v, side), true, (v.flags & HALF_LOOSE[side]) != 0};
    return {i64(half_of(live, side)) * PIXEL, false, false};
}

void carry_depth(PGXPValue& to, const PGXPValue& a, u32 live_a, const PGXPValue* b, u32 live_b, bool from_b) {
    const bool has_a = has_depth(a, live_a), has_b = b && has_depth(*b, live_b);
    if (has_a == has_b || (has_b && !from_b)) return;
    to.z = has_a ? a.z : b->z;
    to.flags |= PGXP_Z_VALID;
}

PGXPValue add_immediate(const PGXPValue& v, u32 live, i32 immediate, u32 result) {
    PGXPValue sum = unknown(result);
    const bool carries = half_of(result, 1) != half_of(live, 1);
    const HalfTerm x = half_term(v, live, 0), y = half_term(v, live, 1);
    if (result != live + u32(immediate) || carries || !(x.precise || y.precise)) return sum;
    set_half(sum, 0, i32(x.value + i64(immediate) * PIXEL), x.loose);
    set_half(sum, 1, i32(y.value), y.loose);
    carry_depth(sum, v, live, nullptr, 0, false);
    return sum;
}

PGXPValue add_words(const PGXPValue& a, u32 live_a, const PGXPValue& b, u32 live_b, bool subtract, u32 result) {
    PGXPValue sum = unknown(result);
    const u32 low = subtract ? (live_a & 0xFFFF) - (live_b & 0xFFFF) : (live_a & 0xFFFF) + (live_b & 0xFFFF);
    if (result != (subtract ? live_a - live_b : live_a + live_b) || low > 0xFFFF) return sum;
    bool precise = false;
    for (int side : {0, 1}) {
        const HalfTerm p = half_term(a, live_a, side), q = half_term(b, live_b, side);
        set_half(sum, side, i32(subtract ? p.value - q.value : p.value + q.value), p.loose || q.loose);
        precise |= p.precise || q.precise;
    }
    if (!precise) return unknown(result);
    carry_depth(sum, a, live_a, &b, live_b, !subtract);
    return sum;
}

// --- Bits masked or set beside a position ---

// Copies a half's precise position if its lowest 11 bits are the same; the GPU ignores the others. Returns whether it did.
bool takes_half(PGXPValue& to, int side, const PGXPValue& from, u32 live) {
    if (!has_half(from, live, side)) return false;
    const i32 mine = half_of(to.value, side), theirs = half_of(live, side), precise = precise_half(from, side);
    if ((mine ^ theirs) & 0x7FF) return false;
    const i32 pixel = i32(u32(theirs) << 21) >> 21;
    const bool wide = g_notes.preserve_projection && pixel > -1024 && pixel < 1023 && (theirs >> 10 & 7) == (pixel < 0 ? 7 : 0);
    const bool loose = from.flags & HALF_LOOSE[side];
    if (!is_plausible(precise, theirs, loose, wide)) return false;
    set_half(to, side, i32(precise + i64(mine - theirs) * PIXEL), loose);
    return true;
}

PGXPValue combine(const PGXPValue& a, u32 live_a, const PGXPValue* b, u32 live_b, u32 result) {
    PGXPValue v = unknown(result);
    for (int side : {0, 1}) {
        // An exact 0 in one operand mustn't hide the fraction in the other.
        const bool taken = takes_half(v, side, a, live_a);
        if (b && (!taken || !(precise_half(v, side) & 0xFFFF))) takes_half(v, side, *b, live_b);
        if (!(v.flags & HALF_VALID[side]) && half_of(result, side) == 0) set_half(v, side, 0, false);
    }
    carry_depth(v, a, live_a, b, live_b, true);
    return v;
}

PGXPValue shift_halves(const PGXPValue& from, u32 live, bool left, u32 result) {
    PGXPValue v = unknown(result);
    if (has_half(from, live, left ? 0 : 1))
        set_half(v, left ? 1 : 0, left ? from.x16 : from.y16, from.flags & HALF_LOOSE[left ? 0 : 1]);
    set_half(v, left ? 0 : 1, left ? 0 : half_of(result, 1) * PIXEL, false);
    return v;
}

// --- Scalars ---

std::optional<double> sum(u32 reg_a, u32 a, u32 reg_b, u32 b, bool subtract, u32 result) {
    if (result != (subtract ? a - b : a + b)) return {};
    const Operand p = operand(reg_a, a), q = operand(reg_b, b);
    if (!p.precise && !q.precise) return {};
    return subtract ? p.value - q.value : p.value + q.value;
}

std::optional<double> shifted(u32 reg, u32 live, u32 by, bool left, bool arithmetic, u32 result) {
    if (result != (left ? live << by : arithmetic ? u32(i32(live) >> by) : live >> by)) return {};
    const Operand p = operand(reg, live);
    if (!p.precise || (!left && !arithmetic && i32(live) < 0)) return {};
    return std::ldexp(p.value, left ? int(by) : -int(by));
}

// Returns the register that the instruction copies unchanged, or 0 if there is none.
u32 moved_register(Instruction i) {
    const u32 op = i.opcode(), f = i.function();
    if (op == OP_ADDI || op == OP_ADDIU) return i.immediate() ? 0 : i.rs();
    if (op != OP_SPECIAL) return 0;
    if (f == FN_SUB || f == FN_SUBU) return i.rt() ? 0 : i.rs();
    const bool can_move = f == FN_ADD || f == FN_ADDU || f == FN_OR;
    return !can_move || (i.rs() && i.rt()) ? 0 : i.rs() | i.rt();
}

// Returns true for bitwise operations and LUI, which may leave half of a word unchanged. Other arithmetic is only followed in
// CPU mode.
bool keeps_halves(Instruction i) {
    const u32 op = i.opcode(), f = i.function();
    return op == OP_SPECIAL ? f >= FN_AND && f <= FN_NOR : op >= OP_ANDI && op <= OP_LUI;
}

struct Outcome {
    u32 note;
    std::optional<double> exact;
};

Outcome shift(Instruction i, u32 result, u32 value, u32 amount) {
    const u32 f = i.function(), by = amount & 31;
    const bool left = f == FN_SLL || f == FN_SLLV, arithmetic = f == FN_SRA || f == FN_SRAV;
    const u32 note = by == 16 ? new_note(shift_halves(register_note(i.rt()), value, left, result)) : 0;
    return {note, shifted(i.rt(), value, by, left, arithmetic, result)};
}

Outcome special(Instruction i, u32 result, u32 a, u32 b) {
    const PGXPValue &rs = register_note(i.rs()), &rt = register_note(i.rt());
    switch (i.function()) {
    case FN_SLL:
    case FN_SRL:
    case FN_SRA:
    case FN_SLLV:
    case FN_SRLV:
    case FN_SRAV: return shift(i, result, a, b);
    case FN_MFHI:
    case FN_MFLO: {
        const int from = i.function() == FN_MFHI ? PGXP_HI : PGXP_LO;
        const PGXPScalar& scalar = g_notes.reg.gpr_s[from];
        return {g_pgxp_registers[from], is_current(scalar, result) ? std::optional(scalar.exact) : std::nullopt};
    }
    case FN_ADD:
    case FN_ADDU:
    case FN_SUB:
    case FN_SUBU: {
        const bool subtract = i.function() == FN_SUB || i.function() == FN_SUBU;
        return {new_note(add_words(rs, a, rt, b, subtract, result)), sum(i.rs(), a, i.rt(), b, subtract, result)};
    }
    case FN_AND:
    case FN_OR:
    case FN_XOR:
    case FN_NOR: return {new_note(combine(rs, a, &rt, b, result)), {}};
    }
    return {};
}

Outcome with_immediate(Instruction i, u32 result, u32 a) {
    const PGXPValue& rs = register_note(i.rs());
    switch (i.opcode()) {
    case OP_ADDI:
    case OP_ADDIU: {
        const i32 immediate = i32(i.signed_immediate());
        const Operand p = operand(i.rs(), a);
        const bool is_exact = p.precise && result == a + u32(immediate);
        return {new_note(add_immediate(rs, a, immediate, result)),
                is_exact ? std::optional(p.value + immediate) : std::nullopt};
    }
    case OP_LUI: {
        PGXPValue v = unknown(result);
        set_half(v, 0, 0, false);
        set_half(v, 1, half_of(result, 1) * PIXEL, false);
        return {new_note(v), {}};
    }
    case OP_ANDI:
    case OP_ORI:
    case OP_XORI: {
        PGXPValue v = combine(rs, a, nullptr, 0, result);
        if (i.opcode() == OP_ORI && !(a & 0xFFFF) && !(v.flags & PGXP_X_VALID))
            set_half(v, 0, half_of(result, 0) * PIXEL, false);
        return {new_note(v), {}};
    }
    }
    return {};
}

} // namespace

// --- Loads and stores ---

// Returns the number of a note, or 0 if the note is no longer valid.
static u32 still_current(u32 number) { return is_current(note(number)) ? number : 0; }

static u32 loaded_half(u32 address, u32 value) {
    PGXPValue v = unknown(value);
    set_half(v, 1, half_of(value, 1) * PIXEL, false);
    const int side = address >> 1 & 1;
    const PGXPValue& from = note_at(address);
    if (has_half(from, value << 16 * side, side)) set_half(v, 0, precise_half(from, side), from.flags & HALF_LOOSE[side]);
    return new_note(v);
}

void psx_pgxp_load(CPUState*, u32 instruction, u32 address, u32 value) {
    const Instruction i = {instruction};
    const u32 rt = i.rt(), op = i.opcode();
    if (!g_pgxp_active || !rt) return;
    u32* word = pgxp_word(address);
    if (g_pgxp_watchers & PGXP_SEES_ALL) {
        g_notes.reg.gpr_s[rt].generation = 0;
    } else if (!word || !*word) {
        g_pgxp_registers[rt] = 0;
        return;
    }
    u32 number = 0;
    if (op == OP_LH || op == OP_LHU)
        number = loaded_half(address, value);
    else if (word && op != OP_LB && op != OP_LBU && covers_word(i, address))
        set_word(word, number = still_current(*word));
    g_pgxp_registers[rt] = number;
}

static void forget_half(PGXPValue& note, int side) {
    note.z = 0;
    note.flags &= u16(~(HALF_VALID[side] | HALF_LOOSE[side] | PGXP_Z_VALID | PGXP_PROJECTION | PGXP_UNCLAMPED));
}

static u32 with_byte(PGXPValue v, u32 address, u32 value) {
    const u32 shift = 8 * (address & 3);
    if (!is_current(v)) return 0;
    v.value = (v.value & ~(0xFFu << shift)) | (value & 0xFF) << shift;
    forget_half(v, address >> 1 & 1);
    return new_note(v);
}

static u32 with_half(PGXPValue v, u32 address, u32 value, u32 reg) {
    const int side = address >> 1 & 1;
    const u32 shift = 16 * u32(side), half = (value & 0xFFFF) << shift;
    if (is_current(v)) {
        v.value = (v.value & ~(0xFFFFu << shift)) | half;
        forget_half(v, side);
    } else {
        v = unknown(half);
    }
    const i32 pixel = i16(value);
    const PGXPValue& from = note(g_pgxp_registers[reg]);
    const PGXPScalar& scalar = g_notes.reg.gpr_s[reg];
    if (g_notes.cpu_mode && scalar.generation == g_notes.now && u16(scalar.raw) == u16(value) && scalar.exact > pixel - 1 &&
        scalar.exact < pixel + 2)
        set_half(v, side, i32(std::floor(scalar.exact * PIXEL)), std::floor(scalar.exact) != pixel);
    else if (has_half(from, value, 0))
        set_half(v, side, from.x16, from.flags & PGXP_X_LOOSE);
    return new_note(v);
}

static u32 whole_word(u32 value, u32 reg) {
    const i32 pixel = i32(value);
    const PGXPScalar& scalar = g_notes.reg.gpr_s[reg];
    const bool has_fraction = g_notes.cpu_mode && is_current(scalar, value) && pixel == i16(value) &&
                              scalar.exact > pixel - 1 && scalar.exact < pixel + 2;
    if (!has_fraction) return number_of(reg, value);
    PGXPValue v = unknown(value);
    set_half(v, 0, i32(std::floor(scalar.exact * PIXEL)), std::floor(scalar.exact) != pixel);
    set_half(v, 1, half_of(value, 1) * PIXEL, false);
    return new_note(v);
}

void psx_pgxp_store(CPUState*, u32 instruction, u32 address, u32 value) {
    const Instruction i = {instruction};
    const u32 rt = i.rt(), op = i.opcode();
    u32* word = g_pgxp_active ? pgxp_word(address) : nullptr;
    if (!word) return;
    if (!(g_pgxp_watchers & PGXP_SEES_ALL)) {
        if (!*word && !g_pgxp_registers[rt]) return;
        if (op == OP_SW) return set_word(word, number_of(rt, value));
    }
    if (op == OP_SB) return set_word(word, with_byte(note(*word), address, value));
    if (!covers_word(i, address)) return set_word(word, 0);
    if (op == OP_SH)
        set_word(word, with_half(note(*word), address, value, rt));
    else
        set_word(word, g_pgxp_registers[rt] = whole_word(value, rt));
    if (g_notes.is_recorded)
        note_store(op == OP_SH ? OP_SH : OP_SW, rt, note(g_pgxp_registers[rt]), address, value, note(*word));
}

// --- Registers ---

void psx_pgxp_alu(CPUState*, u32 instruction, u32 result, u32 a, u32 b) {
    if (!g_pgxp_active) return;
    const Instruction i = {instruction};
    PGXPScalar* scalars = g_notes.reg.gpr_s;
    const bool is_special = i.opcode() == OP_SPECIAL, cpu = g_notes.cpu_mode;
    if (is_special && (i.function() == FN_MTHI || i.function() == FN_MTLO)) {
        const int to = i.function() == FN_MTHI ? PGXP_HI : PGXP_LO;
        g_pgxp_registers[to] = cpu ? g_pgxp_registers[i.rs()] : 0;
        scalars[to] = cpu ? scalars[i.rs()] : PGXPScalar{};
        return;
    }
    const u32 to = is_special ? i.rd() : i.rt(), from = moved_register(i);
    if (!to) return;
    if (from) {
        g_pgxp_registers[to] = number_of(from, result);
        if (!cpu) return;
        const Operand p = operand(from, result);
        scalars[to] = p.precise ? PGXPScalar{p.value, result, g_notes.now} : PGXPScalar{};
        return;
    }
    // Without CPU mode, only values from the geometry engine are followed, not constants.
    const bool is_followed = cpu || (keeps_halves(i) && (number_of(i.rs(), a) | (is_special ? number_of(i.rt(), b) : 0)));
    const Outcome outcome = !is_followed ? Outcome{} : is_special ? special(i, result, a, b) : with_immediate(i, result, a);
    g_pgxp_registers[to] = outcome.note;
    if (cpu) scalars[to] = outcome.exact ? PGXPScalar{*outcome.exact, result, g_notes.now} : PGXPScalar{};
}

void psx_pgxp_muldiv(CPUState*, u32 word, u32, u32 lo, u32 a, u32 b) {
    if (!g_pgxp_active || !g_notes.cpu_mode) return;
    const Instruction i = {word};
    RegisterNotes& r = g_notes.reg;
    const Operand p = operand(i.rs(), a), q = operand(i.rt(), b);
    g_pgxp_registers[PGXP_HI] = g_pgxp_registers[PGXP_LO] = 0;
    r.gpr_s[PGXP_HI] = r.gpr_s[PGXP_LO] = {};
    const bool is_unsigned = i.function() == FN_MULTU || i.function() == FN_DIVU;
    if ((!p.precise && !q.precise) || (is_unsigned && (i32(a) < 0 || i32(b) < 0))) return;
    if (i.function() == FN_MULT || i.function() == FN_MULTU) {
        if (i64(i32(a)) * i32(b) == i32(lo)) r.gpr_s[PGXP_LO] = {p.value * q.value, lo, g_notes.now};
        return;
    }
    if (b == 0 || q.value == 0 || (a == 0x80000000 && b == 0xFFFFFFFF)) return;
    r.gpr_s[PGXP_LO] = {p.value / q.value, lo, g_notes.now};
}

// --- To and from the geometry engine ---

static void load_engine(u32 reg, u32 number) {
    RegisterNotes& r = g_notes.reg;
    r.gte[reg] = number;
    r.gte_s[reg].generation = 0;
    if (reg == 14) r.gte[15] = number; // both registers hold the latest position
    if (reg == 15) r.gte[14] = number;
}

void psx_pgxp_cop2(CPUState*, u32 instruction, u32 value, u32 address) {
    if (!g_pgxp_active) return;
    const Instruction i = {instruction};
    RegisterNotes& r = g_notes.reg;
    const u32 rt = i.rt(), rd = i.rd();
    if (i.opcode() == OP_LWC2 || i.opcode() == OP_SWC2) {
        u32* word = pgxp_word(address);
        if (i.opcode() == OP_LWC2) return load_engine(rt, word ? still_current(*word) : 0);
        if (!word) return;
        set_word(word, r.gte[rt]);
        if (g_notes.is_recorded) note_store(OP_SWC2, rt, note(r.gte[rt]), address, value, note(*word));
        return;
    }
    const bool is_control = i.rs() & 2, is_write = i.rs() & 4, cpu = g_notes.cpu_mode, counts = cpu || !is_control;
    PGXPScalar& scalar = is_control ? r.gtc_s[rd] : r.gte_s[rd];
    if (!is_write) {
        if (!rt) return;
        g_pgxp_registers[rt] = counts ? (is_control ? r.gtc : r.gte)[rd] : 0;
        if (cpu) r.gpr_s[rt] = is_current(scalar, value) ? scalar : PGXPScalar{};
        return;
    }
    const u32 number = counts ? g_pgxp_registers[rt] : 0;
    if (is_control)
        r.gtc[rd] = number;
    else
        load_engine(rd, number);
    const bool keeps_fraction = is_control || (rd >= 8 && rd <= 11 && i32(value) == i16(value));
    scalar = cpu && keeps_fraction && is_current(r.gpr_s[rt], value) ? r.gpr_s[rt] : PGXPScalar{};
}
