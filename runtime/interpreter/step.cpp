// Runs any guest instruction, one at a time, straight from its word.
#include "runtime/interpreter/interpreter_local.h"

#include "runtime/core/dispatch.h"
#include "runtime/core/latency.h"
#include "runtime/core/traps.h"
#include "runtime/hooks/sites.h"
#include "runtime/include/load_shadow.h"
#include "runtime/memory/memory.h"

// --- Load delay ---

static struct {
    u32 reg, value; // `reg` is 0 if nothing is pending
    bool one_more;  // the next instruction still sees the old value
} s_delay;
// Register of a pending load that the running instruction overwrites, or 0. Its loaded value is still in s_delay.value.
static u32 s_replaced;

bool load_delay_is_armed() { return s_delay.reg != 0; }

void land_load_delay(CPUState* ctx) {
    if (s_delay.reg) ctx->gpr[s_delay.reg] = s_delay.value;
    s_delay.reg = 0;
}

void interpreter_drop_load() { s_delay.reg = 0; }

static void pass_load_delay(CPUState* ctx, Instruction next) {
    bool merges = (next.opcode() == OP_LWL || next.opcode() == OP_LWR) && next.rt() == s_delay.reg;
    if (!s_delay.one_more || merges) return land_load_delay(ctx);
    s_delay.one_more = false;
    if (written_register(next) != s_delay.reg) return;
    s_replaced = s_delay.reg; // the later write wins
    s_delay.reg = 0;
}

// Writes the pending value after all. Call when the running instruction raises an exception, and so doesn't write the register.
static void keep_replaced_load(CPUState* ctx) {
    if (s_replaced) ctx->gpr[s_replaced] = s_delay.value;
}

static void write_loaded(CPUState* ctx, u32 reg, u32 value) {
    if (!reg) return;
    land_load_delay(ctx);
    s_delay = {reg, value, true};
}

// --- Instructions ---

u32 g_load_pc;

namespace {

// An instruction as it was before a hook of the host changed it. The timing depends on the original instruction.
struct Original {
    Instruction i;
    u32 rs, address;
    i32 shift; // what the hook adds to `address`
};

struct Step {
    CPUState* ctx;
    u32 pc, branch_pc; // `branch_pc`: the branch whose delay slot this is, or 0
    Instruction i;
    u32 next;                 // where the guest continues
    bool transfer;            // set if a branch, jump or exception led there
    const Original* original; // null if there is no hook

    u32 address() const { return ctx->gpr[i.rs()] + i.signed_immediate() + (u32)(original ? original->shift : 0); }
};

void run(Step& s);

void set(Step& s, u32 reg, u32 value) {
    if (reg) s.ctx->gpr[reg] = value;
}

void raise(Step& s, ExceptionCode code, u32 address) {
    keep_replaced_load(s.ctx);
    s.ctx->cop0[8] = address;
    s.next = psx_enter_exception(s.ctx, code, s.branch_pc ? s.branch_pc : s.pc, s.branch_pc != 0);
    s.transfer = true;
}

// Raises a fault if the program has a handler for it, and returns whether it did. Without a handler, the program continues.
bool raise_if_handled(Step& s, ExceptionCode code) {
    if (!psx_program_handles_faults()) return false;
    raise(s, code, s.ctx->cop0[8]);
    return true;
}

void set_unless_overflow(Step& s, u32 reg, i64 result) {
    if (result != (i32)result && raise_if_handled(s, ARITHMETIC_OVERFLOW)) return;
    set(s, reg, (u32)result);
}

// Raises a fault if the geometry engine (coprocessor 2) is switched off, and returns whether it did. For programs that don't
// handle faults, the engine works even while it is off.
bool lacks_geometry_engine(Step& s) {
    enum : u32 { SR_COPROCESSOR_2 = 1 << 30 };
    if ((s.ctx->cop0[COP0_SR] & SR_COPROCESSOR_2) || !psx_program_handles_faults()) return false;
    keep_replaced_load(s.ctx);
    s.next = psx_enter_no_coprocessor(s.ctx, 2, s.branch_pc ? s.branch_pc : s.pc, s.branch_pc != 0);
    s.transfer = true;
    return true;
}

// Runs the delay slot and jumps. If the delay slot raises an exception, control goes to the handler instead.
void jump(Step& s, u32 target) {
    u32 word;
    Step slot = {s.ctx, s.pc + 4, s.pc, {0}, target, false, nullptr};
    if (!psx_peek_word(s.pc + 4, &word)) word = 0;
    slot.i = {word};
    run(slot);
    s.next = slot.next;
    s.transfer = true;
}

void branch(Step& s, bool taken) {
    jump(s, taken ? s.i.branch_target(s.pc) : s.pc + 8);
    if (is_loop(s.i, s.pc, s.next) && dispatch_must_see_address(s.next)) g_guest_place.loop = s.next;
}

u32 load_size(Instruction i) {
    return i.opcode() == OP_LB || i.opcode() == OP_LBU ? 1 : i.opcode() == OP_LH || i.opcode() == OP_LHU ? 2 : 4;
}

u32 read_memory(const Step& s, u32 address, u32 size) {
    CPUState* ctx = s.ctx;
    u32 rt = s.i.rt();
    if (s.original) {
        psx_charge_load(ctx, s.original->address, rt, size);
        return size == 4 ? ctx->read_word(address) : size == 2 ? ctx->read_half(address) : ctx->read_byte(address);
    }
    return size == 4   ? psx_cyc_load_word(ctx, address, rt)
           : size == 2 ? psx_cyc_load_half(ctx, address, rt)
                       : psx_cyc_load_byte(ctx, address, rt);
}

void load(Step& s) {
    Instruction i = s.i;
    u32 rt = i.rt(), old = s.ctx->gpr[rt], address = s.address(), size = load_size(i);
    bool merges = i.opcode() == OP_LWL || i.opcode() == OP_LWR;
    if (!merges && (address & (size - 1))) return raise(s, ADDRESS_ERROR_LOAD, address);
    g_load_pc = s.pc;
    u32 value = read_memory(s, address & ~(size - 1), size);
    g_load_pc = 0;
    switch (i.opcode()) {
    case OP_LB: value = (u32)(i32)(i8)value; break;
    case OP_LH: value = (u32)(i32)(i16)value; break;
    case OP_LWL: value = psx_lwl(old, value, address); break;
    case OP_LWR: value = psx_lwr(old, value, address); break;
    }
    write_loaded(s.ctx, rt, value);
}

void store(Step& s) {
    CPUState* ctx = s.ctx;
    Instruction i = s.i;
    u32 address = s.address(), value = ctx->gpr[i.rt()];
    switch (i.opcode()) {
    case OP_SB: return psx_store_byte(ctx, address, value, s.pc);
    case OP_SH:
        if (address & 1) return raise(s, ADDRESS_ERROR_STORE, address);
        return psx_store_half(ctx, address, value, s.pc);
    case OP_SW:
        if (address & 3) return raise(s, ADDRESS_ERROR_STORE, address);
        return psx_store_word(ctx, address, value, s.pc);
    }
    u32 word = ctx->read_word(address & ~3u);
    word = i.opcode() == OP_SWL ? psx_swl(word, value, address) : psx_swr(word, value, address);
    psx_store_word(ctx, address & ~3u, word, s.pc);
}

void coprocessor0(Step& s) {
    CPUState* ctx = s.ctx;
    Instruction i = s.i;
    if (i.rs() & 16) return psx_rfe(ctx);
    if (i.rs() & 4) return psx_mtc0(ctx, i.rd(), ctx->gpr[i.rt()], s.branch_pc ? 0 : s.pc + 4);
    psx_cyc_mfc0(ctx, i.rt());
    set(s, i.rt(), ctx->cop0[i.rd()]);
}

void coprocessor2(Step& s) {
    CPUState* ctx = s.ctx;
    Instruction i = s.i;
    if (lacks_geometry_engine(s)) return;
    if (i.rs() & 16) return gte_execute(ctx, i.word & 0x1FFFFFF);
    bool control = i.rs() & 2;
    if (i.rs() & 4) {
        psx_gte_stall(ctx);
        (control ? gte_write_ctrl : gte_write_data)(ctx, i.rd(), ctx->gpr[i.rt()]);
    } else {
        psx_gte_read(ctx, i.rt());
        set(s, i.rt(), (control ? gte_read_ctrl : gte_read_data)(ctx, i.rd()));
    }
}

void gte_memory(Step& s) {
    CPUState* ctx = s.ctx;
    Instruction i = s.i;
    u32 address = s.address();
    bool is_store = i.opcode() == OP_SWC2;
    if (lacks_geometry_engine(s)) return;
    if (address & 3) return raise(s, is_store ? ADDRESS_ERROR_STORE : ADDRESS_ERROR_LOAD, address);
    psx_gte_stall(ctx);
    if (is_store) {
        psx_store_word(ctx, address, gte_read_data(ctx, i.rt()), s.pc);
    } else {
        psx_charge_lwc2(ctx, s.original ? s.original->address : address);
        gte_write_data(ctx, i.rt(), ctx->read_word(address));
    }
}

void set_hi_lo(CPUState* ctx, HiLo result) {
    ctx->lo = result.lo;
    ctx->hi = result.hi;
}

void special(Step& s) {
    CPUState* ctx = s.ctx;
    Instruction i = s.i;
    u32 a = ctx->gpr[i.rs()], b = ctx->gpr[i.rt()], rd = i.rd(), original_a = s.original ? s.original->rs : a;
    switch (i.function()) {
    case FN_SLL: return set(s, rd, b << i.shift());
    case FN_SRL: return set(s, rd, b >> i.shift());
    case FN_SRA: return set(s, rd, (u32)((i32)b >> i.shift()));
    case FN_SLLV: return set(s, rd, b << (a & 31));
    case FN_SRLV: return set(s, rd, b >> (a & 31));
    case FN_SRAV: return set(s, rd, (u32)((i32)b >> (a & 31)));
    case FN_JR:
        if (a & 3) return raise(s, ADDRESS_ERROR_LOAD, a);
        return jump(s, a);
    case FN_JALR:
        if (a & 3) return raise(s, ADDRESS_ERROR_LOAD, a);
        set(s, rd, s.pc + 8);
        return jump(s, a);
    case FN_SYSCALL:
        ctx->pc = s.pc;
        if (psx_syscall(ctx)) {
            s.next = ctx->pc;
            s.transfer = true;
        }
        ctx->pc = 0;
        return;
    case FN_BREAK:
        if (!raise_if_handled(s, BREAKPOINT)) psx_break(ctx, i.code(), s.pc);
        return;
    case FN_MFHI: psx_muldiv_stall(ctx); return set(s, rd, ctx->hi);
    case FN_MFLO: psx_muldiv_stall(ctx); return set(s, rd, ctx->lo);
    case FN_MTHI: ctx->hi = a; return;
    case FN_MTLO: ctx->lo = a; return;
    case FN_MULT: set_hi_lo(ctx, multiply_signed(a, b)); return psx_muldiv_set(ctx, psx_mult_latency_s((i32)original_a));
    case FN_MULTU: set_hi_lo(ctx, multiply_unsigned(a, b)); return psx_muldiv_set(ctx, psx_mult_latency_u(original_a));
    case FN_DIV: set_hi_lo(ctx, divide_signed(a, b)); return psx_muldiv_set(ctx, DIVIDE_LATENCY);
    case FN_DIVU: set_hi_lo(ctx, divide_unsigned(a, b)); return psx_muldiv_set(ctx, DIVIDE_LATENCY);
    case FN_ADD: return set_unless_overflow(s, rd, (i64)(i32)a + (i32)b);
    case FN_ADDU: return set(s, rd, a + b);
    case FN_SUB: return set_unless_overflow(s, rd, (i64)(i32)a - (i32)b);
    case FN_SUBU: return set(s, rd, a - b);
    case FN_AND: return set(s, rd, a & b);
    case FN_OR: return set(s, rd, a | b);
    case FN_XOR: return set(s, rd, a ^ b);
    case FN_NOR: return set(s, rd, ~(a | b));
    case FN_SLT: return set(s, rd, (i32)a < (i32)b);
    case FN_SLTU: return set(s, rd, a < b);
    }
    raise_if_handled(s, UNKNOWN_INSTRUCTION);
}

void execute(Step& s) {
    CPUState* ctx = s.ctx;
    Instruction i = s.i;
    u32 a = ctx->gpr[i.rs()], b = ctx->gpr[i.rt()], rt = i.rt(), imm = i.signed_immediate();
    switch (i.opcode()) {
    case OP_SPECIAL: return special(s);
    case OP_REGIMM:
        if (rt & 16) ctx->gpr[31] = s.pc + 8;
        return branch(s, rt & 1 ? (i32)a >= 0 : (i32)a < 0);
    case OP_J: return jump(s, i.jump_target(s.pc));
    case OP_JAL: ctx->gpr[31] = s.pc + 8; return jump(s, i.jump_target(s.pc));
    case OP_BEQ: return branch(s, a == b);
    case OP_BNE: return branch(s, a != b);
    case OP_BLEZ: return branch(s, (i32)a <= 0);
    case OP_BGTZ: return branch(s, (i32)a > 0);
    case OP_ADDI: return set_unless_overflow(s, rt, (i64)(i32)a + (i32)imm);
    case OP_ADDIU: return set(s, rt, a + imm);
    case OP_SLTI: return set(s, rt, (i32)a < (i32)imm);
    case OP_SLTIU: return set(s, rt, a < imm);
    case OP_ANDI: return set(s, rt, a & i.immediate());
    case OP_ORI: return set(s, rt, a | i.immediate());
    case OP_XORI: return set(s, rt, a ^ i.immediate());
    case OP_LUI: return set(s, rt, i.immediate() << 16);
    case OP_COP0: return coprocessor0(s);
    case OP_COP2: return coprocessor2(s);
    case OP_LWC2:
    case OP_SWC2: return gte_memory(s);
    }
    if (is_load(i)) return load(s);
    store(s);
}

// Charges the usual time of an instruction whose work was done by a hook.
void only_pass_time(Step& s) {
    CPUState* ctx = s.ctx;
    Instruction i = s.i;
    if (is_control_transfer(i)) return jump(s, s.pc + 8);
    if (is_load(i)) return psx_charge_load(ctx, s.original->address, i.rt(), load_size(i));
    if (is_gte_command(i)) return psx_gte_set(ctx, psx_gte_cmd_latency(i.word));
    if (is_move_from_coprocessor(i)) return i.opcode() == OP_COP2 ? psx_gte_read(ctx, i.rt()) : psx_cyc_mfc0(ctx, i.rt());
    if (uses_geometry_engine(i)) psx_gte_stall(ctx);
    if (i.opcode() == OP_LWC2) psx_charge_lwc2(ctx, s.original->address);
    if (i.opcode() != OP_SPECIAL) return;
    switch (i.function()) {
    case FN_MFHI:
    case FN_MFLO: return psx_muldiv_stall(ctx);
    case FN_MULT: return psx_muldiv_set(ctx, psx_mult_latency_s((i32)s.original->rs));
    case FN_MULTU: return psx_muldiv_set(ctx, psx_mult_latency_u(s.original->rs));
    case FN_DIV:
    case FN_DIVU: return psx_muldiv_set(ctx, DIVIDE_LATENCY);
    }
}

void run_at_site(Step& s) {
    CPUState* ctx = s.ctx;
    Original original = {s.i, ctx->gpr[s.i.rs()], s.address(), 0};
    SiteStep step = {s.pc, s.i.word, 0, false};
    ctx->pc = s.pc;
    sites_run(ctx, step);
    ctx->pc = 0;
    ctx->gpr[0] = 0;
    original.shift = step.shift;
    s.original = &original;
    if (step.done) return only_pass_time(s);
    s.i = {step.instruction};
    execute(s);
}

void execute_and_note(Step& s) {
    CPUState* ctx = s.ctx;
    MovedValues moved = {s.i, ctx->gpr[s.i.rs()], ctx->gpr[s.i.rt()], s.address(), 0};
    execute(s);
    if (s.transfer) return; // a jump, whose delay slot has noted its own moves, or an exception
    moved.loaded = s_delay.value;
    interpreter_note_moves(ctx, moved);
}

void run(Step& s) {
    CPUState* ctx = s.ctx;
    Instruction i = s.i;
    g_dirty_ram_insns_run++;
    s_replaced = 0;
    if (s_delay.reg) pass_load_delay(ctx, i);
    psx_icache_fetch(ctx, s.pc);
    if (!is_load(i)) {
        TouchedRegisters t = touched_registers(i);
        psx_cyc_step(ctx, t.a, t.b, t.c);
    }
    if (RARELY(g_sites_armed) && site_is_at(s.pc)) return run_at_site(s);
    if (RARELY(g_pgxp_active)) return execute_and_note(s);
    execute(s);
}

} // namespace

u32 interpreter_step_word(CPUState* ctx, u32 pc, u32 word, bool* transferred) {
    Step s = {ctx, pc, 0, {word}, pc + 4, false, nullptr};
    run(s);
    *transferred = s.transfer;
    return s.next;
}

u32 interpreter_step(CPUState* ctx, u32 pc, bool* transferred) {
    u32 word = 0;
    psx_peek_word(pc, &word);
    return interpreter_step_word(ctx, pc, word, transferred);
}
