// Runs translated functions, and lets the interpreter take over where they step aside.
#include "runtime/core/translated_code.h"

#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/icache.h"
#include "runtime/core/idle_skip.h"
#include "runtime/diagnostics/access_trace.h"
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

// --- What may run now ---

static PsxCode** s_allowed; // the filled places in g_psx_ram_code and g_psx_rom_code
static u32 s_allowed_count, s_allowed_space;
static u32 s_epoch; // rises each time that all code is forbidden
u32 translated_code_epoch() { return s_epoch; }

void translated_code_allow(u32 address, PsxCode code) {
    if (s_allowed_count == s_allowed_space) {
        u32 space = s_allowed_space ? 2 * s_allowed_space : 1024;
        PsxCode** grown = (PsxCode**)realloc(s_allowed, space * sizeof *grown);
        if (!grown) return; // out of memory, so the code will be looked up each time
        s_allowed = grown;
        s_allowed_space = space;
    }
    PsxCode* place =
        address & NOT_MAIN_RAM ? &g_psx_rom_code[(address & 0x7FFFF) >> 2] : &g_psx_ram_code[(address & 0x7FFFFF) >> 2];
    if (!*place) s_allowed[s_allowed_count++] = place;
    *place = code;
}

void translated_code_forbid_all() {
    s_epoch++;
    while (s_allowed_count) *s_allowed[--s_allowed_count] = nullptr;
}

bool translated_code_can_run(const CPUState* ctx) {
    return psx_icache_is_modeled() && !g_psx_slow_access && !(ctx->cop0[COP0_SR] & SR_ISOLATE_CACHE);
}

// --- Converting state between CPUState and translated code ---

static i32 start_countdown() {
    // The idle detector stops here, because translated code runs a waiting loop faster than the detector could find it.
    if (psx_idle_is_looking()) {
        psx_idle_forget();
        psx_update_next_service();
    }
    enum : i64 { IS_DUE = -1, LONGEST = 1 << 20 };
    i64 left = std::clamp<i64>((i64)(psx_stretch_begin() - 1 - psx_cycle_count), IS_DUE, LONGEST);
    g_psx_until = psx_cycle_count + (u64)left;
    return (i32)left;
}

// Returns whether translated code can handle the shadow of the latest load. Loads from devices, and from a busy geometry
// engine, cast longer shadows.
static bool can_take_shadow(const CPUState* ctx) {
    return (ctx->load_pending == NO_LOAD ? ctx->load_ready[ctx->load_cur] : ctx->load_latency) <= RAM_LATENCY;
}

static u32 take_shadow(CPUState* ctx) {
    LoadShadow shadow = {ctx->load_cur, ctx->load_ready[ctx->load_cur]};
    if (ctx->load_pending != NO_LOAD) shadow = {ctx->load_pending, (u8)ctx->load_latency, true, shadow.slots != 0};
    ctx->load_ready[ctx->load_cur] = 0;
    ctx->load_pending = NO_LOAD;
    return pack(shadow);
}

static void put_shadow(CPUState* ctx, LoadShadow shadow) {
    ctx->load_ready[ctx->load_cur] = 0;
    ctx->load_cur = shadow.pending ? 0 : shadow.reg;
    ctx->load_ready[ctx->load_cur] = shadow.pending ? shadow.free : shadow.slots;
    ctx->load_pending = shadow.pending ? shadow.reg : (u8)NO_LOAD;
    ctx->load_latency = shadow.slots;
}

static void put_back(CPUState* ctx, PsxFlow flow) {
    psx_stretch_end(g_psx_until - (u64)flow.left);
    put_shadow(ctx, unpack_shadow((u32)(flow.next >> 32)));
    ctx->pc = (u32)flow.next & ~(u32)MUST_RETURN;
}

// --- Running ---

// Returns whether the code has run anything. If not, it has no entry at that address, or the instruction there can't be run.
static bool has_moved(PsxFlow from, PsxFlow to) { return (to.next & ~(u64)MUST_RETURN) != from.next || to.left != from.left; }

static bool run(CPUState* ctx, PsxCode code, PsxFlow flow, u32 return_pc) {
    bool moved = false;
    for (; code; code = psx_code_at((u32)flow.next)) {
        PsxFlow now = code(ctx, flow.left, flow.next);
        if (!has_moved(flow, now)) break;
        flow = now;
        moved = true;
        if ((flow.next & MUST_RETURN) || !goes_on((u32)flow.next, return_pc)) break;
    }
    put_back(ctx, flow);
    return moved;
}

bool translated_code_run(CPUState* ctx, PsxCode code, u32 pc, u32 return_pc) {
    enum : u32 { STACK_FOR_CALLS = 128 * 1024 };
    if (!can_take_shadow(ctx)) return false;
    char* floor = g_psx_stack_floor;
    g_psx_stack_floor = (char*)((uintptr_t)__builtin_frame_address(0) - STACK_FOR_CALLS);
    PsxFlow flow = {start_countdown(), (u64)take_shadow(ctx) << 32 | pc};
    bool is_checked = RARELY(g_ls_mode) && lockstep_wants_to_check(pc);
    bool moved = is_checked ? lockstep_run(ctx, code, flow.next) : run(ctx, code, flow, return_pc);
    g_psx_stack_floor = floor;
    return moved;
}

bool translated_code_run_stretch(CPUState* ctx, PsxCode code, u64 next, u32 cycles) {
    PsxFlow flow = {std::min(start_countdown(), (i32)cycles), next};
    g_psx_until = psx_cycle_count + (u64)flow.left;
    PsxFlow now = code(ctx, flow.left, next);
    put_back(ctx, now);
    return has_moved(flow, now);
}

void translated_code_put_shadow(CPUState* ctx, u32 shadow) { put_shadow(ctx, unpack_shadow(shadow)); }

// --- Shadows ---

static Instruction instruction_at(u32 pc) {
    u32 word = 0;
    psx_peek_word(pc, &word);
    return {word};
}

static u64 arrive_at(i32 left, u32 shadow, u32 pc, u32 count) {
    LoadShadow before = unpack_shadow(shadow);
    if (!psx_is_fetched(pc) && is_cached(pc)) {
        left -= (i32)psx_fetch_line(pc);
        before.end_by_fetch();
    }
    if (before.is_none()) return (u32)left;
    Arrival arrival = arrive(before, pc, count, instruction_at);
    return (u32)left + arrival.saved + ((u64)pack_entered(before, arrival.saved, count) << 32);
}

// Returns the shadow after the first `count` instructions of the block.
static LoadShadow shadow_after(u32 shadow, u32 pc, u32 count) {
    LoadShadow now = unpack_shadow(shadow);
    if (shadow & SHADOW_LATE) now.pending = true;
    for (u32 n = 0; n < count; n++) pass_instruction(now, instruction_at(pc + 4 * n), is_cached(pc));
    return now;
}

// --- The interpreter's turn ---

// Returns to translated code, if that is still valid.
static PsxFlow go_on(CPUState* ctx, u32 pc, u32 epoch) {
    i32 left = start_countdown();
    if (epoch != s_epoch || !translated_code_can_run(ctx)) pc |= MUST_RETURN;
    return {left, (u64)take_shadow(ctx) << 32 | pc};
}

static bool is_due_soon() { return psx_cycle_count + SHORTEST_STRETCH >= psx_stretch_begin(); }

// Runs at least one instruction, and continues to a place where translated code can take over.
static PsxFlow interpret(CPUState* ctx, u32 pc, u32 epoch) {
    char* floor = g_psx_stack_floor; // threads may change stacks meanwhile
    do {
        if (!interpreter_run(ctx, pc, 0)) { // the interpreter can't run it either, but the dispatcher knows what to do
            pc |= MUST_RETURN;
            break;
        }
        pc = ctx->pc;
    } while (goes_on(pc, 0) && (is_due_soon() || !can_take_shadow(ctx)) && !dispatch_must_see_address(pc) &&
             !g_dispatch_sees_calls);
    g_psx_stack_floor = floor;
    return go_on(ctx, pc, epoch);
}

// Notices a guest that polls a device. Translated code hands over to the interpreter at every such read, so it is faster to
// interpret the whole loop.
static void note_polling(u32 pc) {
    // After OFTEN reads that are less than LONGEST_PASS cycles apart, the interpreter runs the guest for STAY cycles.
    enum : u32 { OFTEN = 8, LONGEST_PASS = 64, STAY = 4096 };
    static u32 s_pc, s_times;
    static u64 s_cycle;
    s_times = pc == s_pc && psx_cycle_count < s_cycle + LONGEST_PASS ? s_times + 1 : 0;
    s_pc = pc;
    s_cycle = psx_cycle_count;
    if (s_times >= OFTEN) s_cycle = g_interpreter_stays_until = psx_cycle_count + STAY;
}

PsxFlow psx_step_aside(CPUState* ctx, i32 left, u32 shadow, const PsxPlace* places, u32 at) {
    const PsxPlace& place = places[at];
    u32 cycles = place.cycles;
    LoadShadow now = {place.reg, place.slots, (place.flags & 1) != 0, (place.flags & 2) != 0};
    if (shadow && place.paid_early) {
        cycles -= place.paid_early;
        now = {};
    } else if (place.since != SINCE_LOAD && shadow) {
        cycles += psx_early(shadow, place.since);
        now = shadow_after(shadow, place.pc - 4 * place.since, place.since);
    }
    g_guest_place.function = places[0].pc;
    g_guest_place.interpreted = false;
    psx_stretch_end(g_psx_until - (u64)left + cycles);
    put_shadow(ctx, now);
    if (RARELY(g_ls_mode) && lockstep_is_recording()) lockstep_end_stretch(place.pc);
    psx_idle_skip_next_look();
    note_polling(place.pc);
    return interpret(ctx, place.pc, s_epoch);
}

// --- Functions of separately built libraries ---

PsxFlow translated_code_call_function(CPUState* ctx, i32 left, u64 next, void (*function)(CPUState*), void (*flush_cycles)()) {
    u32 epoch = s_epoch;
    char* floor = g_psx_stack_floor;
    put_back(ctx, {left, next});
    function(ctx);
    flush_cycles();
    g_psx_stack_floor = floor;
    return go_on(ctx, ctx->pc, epoch);
}

void psx_run_as_function(CPUState* ctx, PsxCode code, u32 entry) {
    if (!ctx->pc) ctx->pc = entry;
    if (!can_take_shadow(ctx)) return; // the interpreter continues at ctx->pc
    i32 left = start_countdown();
    put_back(ctx, code(ctx, left, (u64)take_shadow(ctx) << 32 | ctx->pc));
}

// --- Entering in the middle ---

PsxFlow psx_enter(i32 left, u64 next, const PsxEntry* entries, u32 count, u32* entry) {
    u32 pc = (u32)next;
    const PsxEntry *end = entries + count,
                   *found = std::lower_bound(entries, end, pc, [](const PsxEntry&e, u32 address) { return e.pc < address; });
    bool is_there = !(next & MUST_RETURN) && found != end && found->pc == pc;
    *entry = is_there ? (u32)(found - entries) : (u32)NO_ENTRY;
    if (!is_there) return {left, next};
    u64 arrival = arrive_at(left, (u32)(next >> 32), pc, found->count);
    return {(i32)arrival, (arrival & ~0xFFFFFFFFull) | pc};
}

// --- Functions that only jump on ---

PsxFlow psx_run_stub(CPUState* ctx, i32 left, u64 next, const PsxStub* stub) {
    enum : i32 { LONGEST = 32 }; // cycles that a stub may take, with two cache lines to fetch
    const u32 pc = stub->start.pc, line = (pc | 15) + 1;
    u32 shadow = (u32)(next >> 32);
    if ((u32)next != pc) return {left, next};
    auto take = [&](u64 arrival) {
        left = (i32)arrival;
        shadow = (u32)(arrival >> 32);
    };
    if (shadow) {
        take(psx_arrive_fast(left, shadow, pc, stub->count, stub->free));
    } else if (!psx_is_fetched(pc)) {
        left -= (i32)psx_fetch_line(pc);
    }
    if (left < LONGEST) return psx_step_aside(ctx, left, shadow, &stub->start, 0);
    if (line < pc + 4 * stub->count && !psx_is_fetched(line)) {
        left -= (i32)(psx_fetch_line(line) + psx_early(shadow, (line - pc) / 4));
        shadow = 0;
    }
    for (u32 i = 0; i < PSX_STUB_REGISTERS; i++) ctx->gpr[stub->registers[i]] = stub->values[i];
    left -= (i32)stub->count;
    if (shadow) shadow = psx_shadow_after_fast(shadow, pc, stub->count, stub->touched);
    return psx_call(ctx, left, (u64)shadow << 32 | stub->target);
}

// --- Functions that preserve registers ---

static int store_slow(u32 address, u32 value, u32 size, u32 pc) {
    if (address & (OUTSIDE_RAM_BITS | (size - 1))) {
        if (!IS_SCRATCHPAD(address, size - 1)) return 0;
        memcpy(g_psx_scratchpad + (address & 0x3FF), &value, size);
        return 1;
    }
    u32 index = address & g_psx_ram_mask;
    if (code_tracking_is_code(index) && memcmp(g_psx_ram + index, &value, size) != 0) return 0;
    if ((IS_WATCHED(address) & WATCH_TRACED) && store_trace_wants(index, size)) return 0;
    g_debug_last_store_pc = pc;
    if (size == 4) psx_write_word(address, value);
    if (size == 2) psx_write_half(address, value);
    if (size == 1) psx_write_byte(address, value);
    return 1;
}

// These functions return one register at most: GCC would overwrite a second one when it restores the others.
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__)
#pragma GCC target("general-regs-only")
#endif

KEEPS_REGISTERS u64 psx_arrive(i32 left, u32 shadow, u32 pc, u32 count) { return arrive_at(left, shadow, pc, count); }
KEEPS_REGISTERS u32 psx_shadow_after(u32 shadow, u32 pc, u32 count) { return pack(shadow_after(shadow, pc, count)); }
KEEPS_REGISTERS int psx_store_slow(u32 address, u32 value, u32 size, u32 pc) { return store_slow(address, value, size, pc); }
