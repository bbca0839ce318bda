// Runs long stretches of decoded instructions.
//
// Ordinary instructions don't call the rest of the runtime, so the cycle counter isn't updated after each of them. Instead, the
// time follows from the position in the code: an op begins at cycle `clock` plus its position, which is its address divided by
// its size. If a load takes more than its own cycle, it adds the rest to `clock`. While a load is under way (its shadow), the
// next instructions are free. free_slots returns how many, and the next load or jump subtracts them from `clock`.
//
// Precise geometry follows the positions of vertices through registers and memory. Few words hold a position, so each
// instruction that moves a word checks for one, and only leaves those words to step.cpp.
#include "runtime/interpreter/interpreter_local.h"

#include "runtime/core/cycle_scale.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/icache.h"
#include "runtime/core/latency.h"
#include "runtime/memory/memory.h"

#include <algorithm>

// GCC would merge the jumps at the end of all ops into one, which the processor can't predict well.
#pragma GCC optimize("no-gcse", "no-crossjumping")

FastRun interpreter_run_fast(CPUState* ctx, u32 pc, u32 return_pc) {
#define X(name) &&run_##name,
#define Y(name) &&line_end_##name,
#define Z(name) &&slot_##name,
    static const void* const run[] = {PLAIN_OPERATIONS(X) BRANCH_OPERATIONS(X) && run_NEXT_BLOCK, &&run_ASIDE, &&odd,
                                      PLAIN_OPERATIONS(Y) BRANCH_OPERATIONS(Y) && run_NEXT_BLOCK, &&run_ASIDE, &&odd};
#define NEVER(name) &&odd_slot,
    static const void* const run_in_slot[] = {PLAIN_OPERATIONS(Z) BRANCH_OPERATIONS(NEVER) && odd_slot, &&odd_slot, &&odd_slot,
                                              PLAIN_OPERATIONS(Z) BRANCH_OPERATIONS(NEVER) && odd_slot, &&odd_slot, &&odd_slot};
#undef NEVER
#undef X
#undef Y
#undef Z

    u32* const r = ctx->gpr;
    u8* const ram = g_psx_ram;
    const u32 ram_mask = g_psx_ram_mask;
    u64 limit = psx_stretch_begin();
    const bool follows_positions = g_pgxp_active;

    const Op* op = nullptr;
    u64 clock = psx_cycle_count;
    u32 address; // guest address of the op at position 0
    u32 target = pc;
    Stop why = Stop::ODD_INSTRUCTION;
    DecodedBlock* block;

    // The latest load. Its shadow may still be in effect.
    u32 left = 0; // number of instructions that still run free
    // Position of the first free instruction. If the load was the last instruction, this is one after the next op.
    u64 free_from = 0;
    u32 loaded = 0; // register that was loaded

#define POSITION(op) ((u64)(op) / sizeof(Op))
#define PC(op) ((u32)POSITION(op) * 4 + address)
#define NEXT                                                                                                                   \
    do {                                                                                                                       \
        ++op;                                                                                                                  \
        goto* run[op->kind];                                                                                                   \
    } while (0)
#define IS_FETCHED(pc) (*psx_icache_line(g_psx_icache_tv, pc) == (pc)) // works only for the start of a cache line

    // Move the shadow to ctx and back. Used around all code that may need it there.
#define GIVE_SHADOW                                                                                                            \
    if (free_from > POSITION(op)) {                                                                                            \
        ctx->load_pending = (u8)loaded;                                                                                        \
        ctx->load_latency = left;                                                                                              \
    } else {                                                                                                                   \
        ctx->load_cur = (u8)loaded;                                                                                            \
        ctx->load_ready[loaded] = (u8)left;                                                                                    \
    }
#define TAKE_SHADOW                                                                                                            \
    loaded = ctx->load_cur;                                                                                                    \
    left = ctx->load_ready[loaded];                                                                                            \
    free_from = POSITION(op);                                                                                                  \
    if (ctx->load_pending != NO_LOAD) {                                                                                        \
        loaded = ctx->load_pending;                                                                                            \
        left = ctx->load_latency;                                                                                              \
        free_from++;                                                                                                           \
    }                                                                                                                          \
    ctx->load_pending = NO_LOAD;                                                                                               \
    ctx->load_ready[ctx->load_cur] = 0;                                                                                        \
    ctx->load_cur = 0;

    TAKE_SHADOW
    goto arrive;

    // clang-format off
#define OPERATION(name, ...)                                                                                 \
    run_##name: { constexpr bool in_slot = false; (void)in_slot; __VA_ARGS__ } NEXT;                         \
    line_end_##name: { constexpr bool in_slot = false; (void)in_slot; __VA_ARGS__ }                          \
        ++op;                                                                                                \
        if (!IS_FETCHED(PC(op))) goto fetch;                                                                 \
        goto* run[op->kind];                                                                                 \
    slot_##name: { constexpr bool in_slot = true; (void)in_slot; __VA_ARGS__ } goto jump;

#define ODD do { if (in_slot) goto odd_slot; goto odd; } while (0)

#define ASIDE_IF(is_noted) if (RARELY(follows_positions) && (is_noted)) { if (in_slot) goto odd_slot; goto run_ASIDE; }
#define IS_NOTED(reg) g_pgxp_registers[reg]
    // If an operand has a note, step.cpp runs the operation: the word may still contain the position after a
    // mask or a flag was applied.
#define MOVE(value)                                                                                          \
    ASIDE_IF(IS_NOTED(op->a) || IS_NOTED(op->b))                                                             \
    r[op->c] = value;

    OPERATION(NOP, )

    // An overflow may raise an exception, so step.cpp has to run the instruction then.
#define CHECKED(calculate, b)                                                                                \
    i32 result;                                                                                              \
    if (__builtin_##calculate##_overflow((i32)r[op->a], (i32)(b), &result)) ODD;                             \
    r[op->c] = (u32)result;

    OPERATION(ADD, CHECKED(add, r[op->b]))
    OPERATION(SUB, CHECKED(sub, r[op->b]))
    OPERATION(ADDI, CHECKED(add, op->imm))
    OPERATION(ADDU, ASIDE_IF((!op->a && IS_NOTED(op->b)) || (!op->b && IS_NOTED(op->a))) r[op->c] = r[op->a] + r[op->b];)
    OPERATION(SUBU, r[op->c] = r[op->a] - r[op->b];)
    OPERATION(AND, MOVE(r[op->a] & r[op->b]))
    OPERATION(OR, MOVE(r[op->a] | r[op->b]))
    OPERATION(XOR, MOVE(r[op->a] ^ r[op->b]))
    OPERATION(NOR, MOVE(~(r[op->a] | r[op->b])))
    OPERATION(SLT, r[op->c] = (i32)r[op->a] < (i32)r[op->b];)
    OPERATION(SLTU, r[op->c] = r[op->a] < r[op->b];)
    OPERATION(SLLV, r[op->c] = r[op->b] << (r[op->a] & 31);)
    OPERATION(SRLV, r[op->c] = r[op->b] >> (r[op->a] & 31);)
    OPERATION(SRAV, r[op->c] = (u32)((i32)r[op->b] >> (r[op->a] & 31));)
    OPERATION(ADDIU, r[op->c] = r[op->a] + op->imm;)
    OPERATION(SLTI, r[op->c] = (i32)r[op->a] < (i32)op->imm;)
    OPERATION(SLTIU, r[op->c] = r[op->a] < op->imm;)
    OPERATION(ANDI, MOVE(r[op->a] & op->imm))
    OPERATION(ORI, MOVE(r[op->a] | op->imm))
    OPERATION(XORI, MOVE(r[op->a] ^ op->imm))
    OPERATION(LUI, r[op->c] = op->imm;)
    OPERATION(SLL, r[op->c] = r[op->a] << op->imm;)
    OPERATION(SRL, r[op->c] = r[op->a] >> op->imm;)
    OPERATION(SRA, r[op->c] = (u32)((i32)r[op->a] >> op->imm);)

    // --- Loads: the cost follows psx_load_cost ---

#define CHARGE_LOAD                                                                                          \
    u64 passed = POSITION(op) + 1 - free_from; /* since the last load's shadow began, this instruction included */ \
    clock += RAM_LATENCY + 2 - std::min<u64>(left, passed) - (passed == 0 ? 2 : 0);                          \
    left = in_slot ? (u32)RAM_LATENCY : op->b;                                                               \
    free_from = POSITION(op) + 2;                                                                            \
    loaded = op->c
#define FOLLOW_LOAD                                                                                          \
    if (RARELY(follows_positions)) {                                                                         \
        ASIDE_IF(pgxp_word_is_noted(at))                                                                     \
        g_pgxp_registers[op->c] = 0;                                                                         \
    }
#define FOLLOW_STORE ASIDE_IF(IS_NOTED(op->b) || pgxp_word_is_noted(at))
#define LOAD(type, aligned_to, ...)                                                                          \
    u32 at = r[op->a] + op->imm;                                                                             \
    FOLLOW_LOAD                                                                                              \
    if ((at & (NOT_MAIN_RAM | ((aligned_to) - 1))) || at >= 0xC0000000) {                                    \
        if (in_slot) goto odd_slot;                                                                          \
        goto load_elsewhere;                                                                                 \
    }                                                                                                        \
    type value;                                                                                              \
    memcpy(&value, ram + (at & ram_mask), sizeof value);                                                     \
    CHARGE_LOAD;                                                                                             \
    r[op->c] = __VA_ARGS__;
#define LOAD_PART(merge)                                                                                     \
    u32 at = r[op->a] + op->imm;                                                                             \
    FOLLOW_LOAD                                                                                              \
    if ((at & NOT_MAIN_RAM) || at >= 0xC0000000) ODD;                                                        \
    u32 value;                                                                                               \
    memcpy(&value, ram + (at & ram_mask & ~3u), 4);                                                          \
    CHARGE_LOAD;                                                                                             \
    r[op->c] = merge(r[op->c], value, at);

    OPERATION(LB, LOAD(i8, 1, (u32)(i32)value))
    OPERATION(LBU, LOAD(u8, 1, value))
    OPERATION(LH, LOAD(i16, 2, (u32)(i32)value))
    OPERATION(LHU, LOAD(u16, 2, value))
    OPERATION(LW, LOAD(u32, 4, value))
    OPERATION(LWL, LOAD_PART(psx_lwl))
    OPERATION(LWR, LOAD_PART(psx_lwr))

    // --- Stores ---

#define STORE_TO(index, type, value)                                                                         \
    u8 watch = g_psx_block_watch[(index) >> WATCH_SHIFT];                                                    \
    if (watch & ~WATCH_DECODED) ODD;                                                                         \
    type stored = (type)(value);                                                                             \
    memcpy(ram + (index), &stored, sizeof stored);                                                           \
    if (watch) interpreter_note_own_write(index);
#define STORE(type, aligned_to)                                                                              \
    u32 at = r[op->a] + op->imm;                                                                             \
    FOLLOW_STORE                                                                                             \
    if ((at & (NOT_MAIN_RAM | ((aligned_to) - 1))) || at >= 0xC0000000) {                                    \
        if (!memory_write_quietly(at, aligned_to, r[op->b])) ODD;                                            \
    } else {                                                                                                 \
        u32 index = at & ram_mask;                                                                           \
        STORE_TO(index, type, r[op->b])                                                                      \
    }
#define STORE_PART(merge)                                                                                    \
    u32 at = r[op->a] + op->imm;                                                                             \
    FOLLOW_STORE                                                                                             \
    if ((at & NOT_MAIN_RAM) || at >= 0xC0000000) ODD;                                                        \
    u32 index = at & ram_mask & ~3u, old;                                                                    \
    memcpy(&old, ram + index, 4);                                                                            \
    STORE_TO(index, u32, merge(old, r[op->b], at))

    OPERATION(SB, STORE(u8, 1))
    OPERATION(SH, STORE(u16, 2))
    OPERATION(SW, STORE(u32, 4))
    OPERATION(SWL, STORE_PART(psx_swl))
    OPERATION(SWR, STORE_PART(psx_swr))

    // --- Multiplier and divider: they run in parallel with the next instructions ---

    // Subtracts the instructions before position `end` that ran free in a load's shadow from the clock.
#define SETTLE(end)                                                                                          \
    if (left && (end) > free_from) {                                                                         \
        u32 used = (u32)std::min<u64>(left, (end) - free_from);                                              \
        clock -= used;                                                                                       \
        left -= used;                                                                                        \
        free_from = (end);                                                                                   \
    }
#define CALCULATE(operation, latency)                                                                        \
    u64 end = POSITION(op) + 1;                                                                              \
    SETTLE(end)                                                                                              \
    HiLo result = operation(r[op->a], r[op->b]);                                                             \
    ctx->hi = result.hi;                                                                                     \
    ctx->lo = result.lo;                                                                                     \
    ctx->muldiv_ready_cycle = clock + end + (latency);
#define READ_RESULT(reg)                                                                                     \
    u64 end = POSITION(op) + 1;                                                                              \
    SETTLE(end)                                                                                              \
    if (clock + end < ctx->muldiv_ready_cycle) {                                                             \
        u64 wait = ctx->muldiv_ready_cycle - (clock + end);                                                  \
        if (wait == 1) {                                                                                     \
            ctx->muldiv_ready_cycle = clock + end;                                                           \
        } else {                                                                                             \
            clock += wait;                                                                                   \
            left -= (u32)std::min<u64>(left, wait);                                                          \
        }                                                                                                    \
    }                                                                                                        \
    if (op->c) r[op->c] = reg;                                                                               \
    if (left && !in_slot) {                                                                                  \
        u32 next = (u32)(op + 1 - block->ops);                                                               \
        left = free_slots(*block, next, next, loaded, left);                                                 \
    }

    OPERATION(MULT, CALCULATE(multiply_signed, psx_mult_latency_s((i32)r[op->a])))
    OPERATION(MULTU, CALCULATE(multiply_unsigned, psx_mult_latency_u(r[op->a])))
    OPERATION(DIV, CALCULATE(divide_signed, DIVIDE_LATENCY))
    OPERATION(DIVU, CALCULATE(divide_unsigned, DIVIDE_LATENCY))
    OPERATION(MFHI, READ_RESULT(ctx->hi))
    OPERATION(MFLO, READ_RESULT(ctx->lo))
    OPERATION(MTHI, ctx->hi = r[op->a];)
    OPERATION(MTLO, ctx->lo = r[op->a];)

    // --- Branches and jumps ---

#define RUN_SLOT                                                                                             \
    ++op;                                                                                                    \
    goto* run_in_slot[op->kind]
#define BRANCH(name, ...)                                                                                    \
    run_##name: { __VA_ARGS__ } RUN_SLOT;                                                                    \
    line_end_##name: { __VA_ARGS__ }                                                                         \
        if (!IS_FETCHED(PC(op + 1))) goto fetch_slot;                                                        \
        RUN_SLOT;
#define TAKE_IF(condition) target = PC(op) + ((condition) ? op->imm : 8);

    BRANCH(BEQ, TAKE_IF(r[op->a] == r[op->b]))
    BRANCH(BNE, TAKE_IF(r[op->a] != r[op->b]))
    BRANCH(BLEZ, TAKE_IF((i32)r[op->a] <= 0))
    BRANCH(BGTZ, TAKE_IF((i32)r[op->a] > 0))
    BRANCH(BLTZ, TAKE_IF((i32)r[op->a] < 0))
    BRANCH(BGEZ, TAKE_IF((i32)r[op->a] >= 0))
    BRANCH(J, target = ((PC(op) + 4) & 0xF0000000) | op->imm;)
    BRANCH(JAL, target = ((PC(op) + 4) & 0xF0000000) | op->imm; r[31] = PC(op) + 8;)
    BRANCH(JR, target = r[op->a]; if (target & 3) goto odd;)
    BRANCH(JALR, target = r[op->a]; if (target & 3) goto odd; r[op->c] = PC(op) + 8;)

jump: // the delay slot has run, and the guest continues at `target`
    ++op;
    SETTLE(POSITION(op))
    if (clock + POSITION(op) >= limit) {
        why = Stop::BLOCK_END;
        goto leave;
    }
    if (!goes_on(target, return_pc)) {
        why = Stop::RETURNED;
        goto leave;
    }

arrive: // continues at `target`; `op` is still the next op in memory
    block = target & NOT_CACHED_RAM ? nullptr : g_interpreter_ram_blocks[(target & ram_mask) >> WATCH_SHIFT];
    if (!block && !(block = interpreter_block(target))) goto leave;
    {
        u32 n = target / 4 % BLOCK_OPS;
        bool is_jump = op != nullptr;
        u64 moved = POSITION(&block->ops[n]) - POSITION(op);
        clock -= moved;
        free_from += moved;
        op = &block->ops[n];
        address = target - (u32)POSITION(op) * 4;
        if (left) left = free_slots(*block, n, n + (u32)(free_from - POSITION(op)), loaded, left);
        if ((block->translated >> n & 1) && is_jump) {
            u64 now = clock + POSITION(op);
            if (now + SHORTEST_STRETCH < limit && now >= g_interpreter_stays_until) goto leave;
        }
    }
    if (!psx_line_holds(*psx_icache_line(g_psx_icache_tv, target), target)) goto fetch;
    goto* run[op->kind];

run_NEXT_BLOCK:
    SETTLE(POSITION(op))
    target = PC(op);
    goto arrive;

    // --- Loads from outside main RAM: the scratchpad, and devices that the guest waits for ---

load_elsewhere: {
    OpKind kind = base_kind(op->kind);
    u32 at = r[op->a] + op->imm, size = kind <= DO_LBU ? 1 : kind <= DO_LHU ? 2 : 4, value;
    bool is_scratchpad = (at & 0x1FFFFC00) == 0x1F800000;
    u32 latency = is_scratchpad ? 0 : psx_load_latency(at, size);
    u64 passed = POSITION(op) + 1 - free_from;
    u64 later = clock + latency + (passed && !is_scratchpad ? 2 : 0) - std::min<u64>(left, passed);
    psx_cycle_count = psx_real_cycle(later + POSITION(op) + 1);
    if (!memory_read_quietly(at, size, &value)) goto odd;
    r[op->c] = kind == DO_LB ? (u32)(i32)(i8)value : kind == DO_LH ? (u32)(i32)(i16)value : value;
    clock = later;
    left = latency > RAM_LATENCY
               ? free_slots(*block, (u32)(op - block->ops), (u32)(op + 2 - block->ops), op->c, latency)
               : std::min<u32>(latency, op->b);
    free_from = POSITION(op) + 2;
    loaded = op->c;
    limit = psx_plain_cycle(psx_next_service_cycle);
    bool is_line_end = op->kind >= AT_LINE_END;
    ++op;
    if (g_psx_slow_access) goto odd; // reading the device may have set g_psx_slow_access
    if (is_line_end && !IS_FETCHED(PC(op))) goto fetch;
    goto* run[op->kind];
}

// --- Instructions that the rest of the runtime takes part in ---

run_ASIDE: {
    SETTLE(POSITION(op))
    GIVE_SHADOW
    psx_stretch_end(clock + POSITION(op));
    bool transferred;
    target = interpreter_step_word(ctx, PC(op), block->words[op - block->ops], &transferred);
    if (transferred) return {target, Stop::BLOCK_END};
    // The next op doesn't need the old value, or else the load would be odd.
    land_load_delay(ctx);
    if (!interpreter_can_run_fast(ctx, target)) return {target, Stop::ODD_INSTRUCTION};
    bool is_line_end = op->kind >= AT_LINE_END;
    ++op;
    clock = psx_cycle_count - POSITION(op);
    limit = psx_stretch_begin();
    TAKE_SHADOW
    if (left) {
        u32 n = (u32)(op - block->ops);
        left = free_slots(*block, n, n + (u32)(free_from - POSITION(op)), loaded, left);
    }
    if (is_line_end && !IS_FETCHED(PC(op))) goto fetch;
    goto* run[op->kind];
}

// --- The instruction cache lacks the next instruction: the wait outlasts any load ---

#define FETCH(op)                                                                                            \
    SETTLE(POSITION(op))                                                                                     \
    if (const u32 wait = psx_icache_fill(PC(op))) {                                                          \
        if (free_from <= POSITION(op)) left = loaded = 0;                                                    \
        clock += wait;                                                                                       \
    }

fetch:
    if (base_kind(op->kind) < DO_NEXT_BLOCK) { // ops of other kinds don't run here, so they aren't fetched
        FETCH(op)
    }
    goto* run[op->kind];

fetch_slot: {
    FETCH(op + 1)
    RUN_SLOT;
}

    // --- Leaving: writes everything back to where the rest of the runtime expects it ---

odd_slot: // the branch hasn't changed anything that it reads, so step.cpp can run it again
    --op;
odd:
    SETTLE(POSITION(op))
    target = PC(op);
leave:
    psx_stretch_end(clock + POSITION(op));
    GIVE_SHADOW
    return {target, why};
}
// clang-format on
