// Runs translated functions, and takes over where they step aside.
#include "runtime/core/translated_code.h"

#include "runtime/core/cycles.h"
#include "runtime/core/icache.h"
#include "runtime/core/idle_skip.h"
#include "runtime/include/load_shadow.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdlib>

PsxCode g_psx_ram_code[0x800000 / 4];
PsxCode g_psx_rom_code[0x80000 / 4];
char* g_psx_stack_floor;
u64 g_psx_until;
u32 g_psx_last_fn_entry;

// --- What may run now ----------------------------------------------------------------------------------------

static PsxCode** s_allowed; // the places in the two arrays that are filled
static u32 s_allowed_count, s_allowed_space;
static u32 s_epoch; // rises when code that could run no longer may

void translated_code_allow(u32 address, PsxCode code) {
    if (s_allowed_count == s_allowed_space) {
        u32 space = s_allowed_space ? 2 * s_allowed_space : 1024;
        PsxCode** grown = (PsxCode**)realloc(s_allowed, space * sizeof *grown);
        if (!grown) return; // it will be looked up each time
        s_allowed = grown;
        s_allowed_space = space;
    }
    PsxCode* place = address & NOT_MAIN_RAM ? &g_psx_rom_code[(address & 0x7FFFF) >> 2]
                                            : &g_psx_ram_code[(address & 0x7FFFFF) >> 2];
    if (!*place) s_allowed[s_allowed_count++] = place;
    *place = code;
}

void translated_code_forbid_all() {
    if (s_allowed_count) s_epoch++;
    while (s_allowed_count) *s_allowed[--s_allowed_count] = nullptr;
}

bool translated_code_can_run(const CPUState* ctx) {
    return psx_icache_is_modelled() && !g_psx_slow_access && !(ctx->cop0[COP0_SR] & SR_ISOLATE_CACHE) && g_psx_gcs_recip_q16 == 0x10000;
}

// --- State that is kept in another form meanwhile -------------------------------------------------------------

static i64 start_countdown() {
    // Translated code waits faster than anybody could find out that it does.
    if (psx_idle_is_looking()) {
        psx_idle_forget();
        psx_update_next_service();
    }
    g_psx_until = psx_next_service_cycle - 1;
    return (i64)(g_psx_until - psx_cycle_count);
}

// Translated code knows one load at a time, from RAM. Behind a move from a coprocessor an older one can still have its
// shadow, and devices cast longer ones.
static bool can_be_taken_over(const CPUState* ctx) {
    u32 slots = ctx->load_ready[ctx->load_cur];
    if (ctx->load_pending == NO_LOAD) return slots <= RAM_LATENCY;
    return slots == 0 && ctx->load_latency <= RAM_LATENCY;
}

static u32 pack(LoadShadow shadow) {
    if (shadow.is_none()) return 0;
    return (u32)shadow.reg << (SHADOW_REG + 1) | shadow.slots | (shadow.pending ? (u32)SHADOW_PENDING : 0);
}
static LoadShadow unpack(u32 shadow) {
    return {(u8)(shadow >> (SHADOW_REG + 1) & 31), (u8)(shadow & SHADOW_SLOTS), (shadow & SHADOW_PENDING) != 0};
}

static u32 take_shadow(CPUState* ctx) {
    LoadShadow shadow = {ctx->load_cur, ctx->load_ready[ctx->load_cur], false};
    if (ctx->load_pending != NO_LOAD) shadow = {ctx->load_pending, (u8)ctx->load_latency, true};
    ctx->load_ready[ctx->load_cur] = 0;
    ctx->load_pending = NO_LOAD;
    return pack(shadow);
}

static void put_shadow(CPUState* ctx, LoadShadow shadow) {
    ctx->load_ready[ctx->load_cur] = 0;
    ctx->load_cur = 0;
    ctx->load_pending = NO_LOAD;
    if (shadow.pending) {
        ctx->load_pending = shadow.reg;
        ctx->load_latency = shadow.slots;
    } else if (shadow.slots) {
        ctx->load_cur = shadow.reg;
        ctx->load_ready[shadow.reg] = shadow.slots;
    }
}

// --- Running --------------------------------------------------------------------------------------------------

void translated_code_put_shadow(CPUState* ctx, u32 shadow) { put_shadow(ctx, unpack(shadow)); }

PsxFlow translated_code_call(CPUState* ctx, PsxCode code, u64 next, u32 cycles) {
    i64 left = std::min<i64>(start_countdown(), cycles);
    g_psx_until = psx_cycle_count + (u64)left;
    PsxFlow flow = code(ctx, left, next);
    psx_cycle_count = g_psx_until - (u64)flow.left;
    translated_code_put_shadow(ctx, (u32)(flow.next >> 32));
    return flow;
}

// Either it has no entry there, or what begins there is nothing that anybody can run.
static bool has_moved(PsxFlow from, PsxFlow to) {
    return (to.next & ~(u64)EVERYBODY_OUT) != from.next || to.left != from.left;
}

bool translated_code_run(CPUState* ctx, u32 pc, u32 return_pc) {
    enum : u32 { STACK_FOR_CALLS = 128 * 1024 };
    if (!can_be_taken_over(ctx)) return false;
    char* floor = g_psx_stack_floor;
    g_psx_stack_floor = (char*)((uintptr_t)__builtin_frame_address(0) - STACK_FOR_CALLS);

    PsxFlow flow = {start_countdown(), (u64)take_shadow(ctx) << 32 | pc};
    bool moved = false;
    if (RARELY(g_ls_mode) && lockstep_wants_to_check()) {
        moved = lockstep_run(ctx, psx_code_at(pc), flow.next);
        g_psx_stack_floor = floor;
        return moved;
    }
    while (PsxCode code = psx_code_at((u32)flow.next)) {
        PsxFlow now = code(ctx, flow.left, flow.next);
        if (!has_moved(flow, now)) break;
        flow = now;
        moved = true;
        if ((flow.next & EVERYBODY_OUT) || (u32)flow.next == return_pc) break;
    }
    g_psx_stack_floor = floor;
    psx_cycle_count = g_psx_until - (u64)flow.left;
    translated_code_put_shadow(ctx, (u32)(flow.next >> 32));
    ctx->pc = (u32)flow.next & ~(u32)EVERYBODY_OUT;
    return moved;
}

// --- Shadows ---------------------------------------------------------------------------------------------------

static Instruction instruction_at(u32 pc) {
    u32 word = 0;
    psx_peek_word(pc, &word);
    return {word};
}

static PsxFlow arrive_at(i64 left, u32 shadow, u32 pc, u32 count) {
    LoadShadow before = unpack(shadow);
    if (!psx_is_fetched(pc) && is_cached(pc)) {
        u32 wait = psx_icache_fill(pc);
        left -= wait;
        if (wait && !before.pending) before = {};
    }
    if (before.is_none()) return {left, 0};
    Arrival arrival = arrive(before, pc, count, instruction_at);
    u32 entered = (u32)before.reg << (SHADOW_REG + 1) | before.slots | arrival.saved << SHADOW_EARLY;
    if (before.pending) entered |= count ? SHADOW_LATE : SHADOW_PENDING;
    return {left + arrival.saved, entered};
}

// What it has become after some of the block's instructions.
static LoadShadow shadow_after(u32 shadow, u32 pc, u32 count) {
    LoadShadow now = unpack(shadow);
    if (shadow & SHADOW_LATE) now.pending = true;
    for (u32 n = 0; n < count; n++) pass_instruction(now, instruction_at(pc + 4 * n), is_cached(pc));
    return now;
}

// --- Stepping aside -------------------------------------------------------------------------------------------

PsxFlow psx_step_aside(CPUState* ctx, i64 left, u32 shadow, const PsxPlace* places, u32 at) {
    const PsxPlace& place = places[at];
    u32 early = 0, pc = place.pc ? place.pc : ctx->pc;
    LoadShadow now = {place.reg, place.slots, place.is_pending != 0};
    if (place.since != SINCE_LOAD) {
        early = psx_early(shadow, place.since);
        now = shadow_after(shadow, pc - 4 * place.since, place.since);
    }
    g_psx_last_fn_entry = places[0].pc;
    psx_cycle_count = g_psx_until - (u64)left + place.cycles + early;
    put_shadow(ctx, now);

    if (RARELY(g_ls_mode) && lockstep_is_recording()) lockstep_end_stretch(pc, place.is_block_end);

    char* floor = g_psx_stack_floor; // threads may change stacks meanwhile
    u32 epoch = s_epoch;
    if (place.is_block_end) psx_block_end(ctx, pc);
    for (bool interpret = !place.is_block_end; interpret || !can_be_taken_over(ctx); interpret = false) {
        if (!interpreter_run(ctx, pc, 0)) break;
        pc = ctx->pc;
    }
    g_psx_stack_floor = floor;
    i64 now_left = start_countdown();
    if (epoch != s_epoch || !translated_code_can_run(ctx)) pc |= EVERYBODY_OUT;
    return {now_left, (u64)take_shadow(ctx) << 32 | pc};
}

// --- Memory ---------------------------------------------------------------------------------------------------

static int store_watched(u32 address, u32 value, u32 size, u32 pc) {
    u32 index = address & g_psx_ram_mask;
    if (code_tracking_is_code(index) && memcmp(g_psx_ram + index, &value, size) != 0) return 0;
    g_debug_last_store_pc = pc;
    if (size == 4) psx_write_word(address, value);
    if (size == 2) psx_write_half(address, value);
    if (size == 1) psx_write_byte(address, value);
    return 1;
}

// --- What keeps registers -------------------------------------------------------------------------------------

#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__)
#pragma GCC target("general-regs-only")
#endif

KEEPS_REGISTERS u32 psx_fetch_line(u32 pc) { return psx_icache_fill(pc); }
KEEPS_REGISTERS PsxFlow psx_arrive(i64 left, u32 shadow, u32 pc, u32 count) { return arrive_at(left, shadow, pc, count); }
KEEPS_REGISTERS u32 psx_outlive(u32 shadow, u32 pc, u32 count) { return pack(shadow_after(shadow, pc, count)); }
KEEPS_REGISTERS int psx_store_watched(u32 address, u32 value, u32 size, u32 pc) {
    return store_watched(address, value, size, pc);
}
