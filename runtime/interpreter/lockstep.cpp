#include "runtime/interpreter/lockstep.h"

#include "platform/jump.h"
#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/translated_code.h"
#include "runtime/gte/enhancements.h"
#include "runtime/include/load_shadow.h"
#include "runtime/interpreter/interpreter_local.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

int g_ls_mode;

namespace {

enum Mode { OFF, READY, TRANSLATED, INTERPRETED };
enum : u32 { MAX_STORES = 0x10000, SHORT_STRETCH = 64, LONG_STRETCH = 4096 }; // lengths of stretches are in cycles

struct Store {
    u32 index, size, value, old, pc;
};
struct Stores {
    Store list[MAX_STORES];
    u32 count;
};
Stores s_translated, s_interpreted;

// Everything that a stretch of translated code can change, except RAM.
struct State {
    CPUState cpu;
    u32 fetched[1024];
    u8 scratchpad[1024];
    u64 cycle;
};
struct End {
    u32 pc;
    bool has_moved;
};

JumpPoint s_return_point;
End s_end;
u32 s_first, s_last;
bool s_only_counts;
LockstepCounters s_counters;
const LockstepJudge* s_judge;
u32 s_random = 1;
constexpr LockstepDifference NONE = {"none", 0, 0, 0, 0, 0, 0, 0, 0, {}, {}};
LockstepDifference s_difference = NONE; // the difference that is reported
// What the last comparison found. The comparison may have been made too early, so this may not be a real difference.
LockstepDifference s_latest = NONE;

void save(const CPUState* ctx, State& state) {
    state.cpu = *ctx;
    memcpy(state.fetched, g_psx_icache_tv, sizeof state.fetched);
    memcpy(state.scratchpad, g_psx_scratchpad, sizeof state.scratchpad);
    state.cycle = psx_cycle_count;
}
void restore(CPUState* ctx, const State& state) {
    *ctx = state.cpu;
    memcpy(g_psx_icache_tv, state.fetched, sizeof state.fetched);
    memcpy(g_psx_scratchpad, state.scratchpad, sizeof state.scratchpad);
    psx_cycle_count = state.cycle;
}

State s_translated_end, s_interpreted_end; // states that were compared last

// --- Running a stretch ---

void undo(Stores& stores) {
    for (u32 i = stores.count; i--;) memcpy(g_psx_ram + stores.list[i].index, &stores.list[i].old, stores.list[i].size);
}

End run_translated_stretch(CPUState* ctx, PsxCode code, u64 next, u32 cycles) {
    s_translated.count = 0;
    g_ls_mode = TRANSLATED;
    if (!jump_set(s_return_point)) {
        translated_code_run_stretch(ctx, code, next, cycles);
        s_end.pc = ctx->pc;
    }
    g_ls_mode = READY;
    return {s_end.pc, s_end.pc != (u32)next};
}

// --- Comparing ---

bool differ(const char* kind, u64 expected, u64 actual, u32 reg = 0, u32 pc = 0, u32 address = 0) {
    if (expected == actual) return false;
    s_latest.kind = kind;
    s_latest.expected = expected;
    s_latest.actual = actual;
    s_latest.reg = reg;
    s_latest.pc = pc;
    s_latest.address = address;
    return true;
}

bool stores_differ() {
    u32 count = std::min(s_translated.count, s_interpreted.count);
    for (u32& i = s_latest.same_stores = 0; i < count; i++) {
        const Store &a = s_interpreted.list[i], &b = s_translated.list[i];
        if (differ("write-addr", a.index, b.index, 0, b.pc, b.index)) return true;
        if (differ("write-val", a.value, b.value, 0, b.pc, b.index)) return true;
    }
    return differ("write-addr", s_interpreted.count, s_translated.count);
}

// Returns the time at which the guest would be some instructions after pc, where earlier loads and cache lines no
// longer make a difference. Before that the times may differ, because translated code charges cycles in advance that
// will soon be saved or spent.
u64 time_further_on(const State& state, u32 pc) {
    static u32 fetched[1024];
    memcpy(fetched, state.fetched, sizeof fetched);
    const CPUState& cpu = state.cpu;
    LoadShadow shadow = {cpu.load_cur, cpu.load_ready[cpu.load_cur]};
    if (cpu.load_pending != NO_LOAD) shadow = {cpu.load_pending, (u8)cpu.load_latency, true, shadow.slots != 0};
    u64 time = state.cycle;
    for (u32 n = 0, word, slot = 0; n < 2 * RAM_LATENCY && psx_peek_word(pc, &word); n++, pc += 4) {
        u32* line = psx_icache_line(fetched, pc);
        if (is_cached(pc) && !psx_line_holds(*line, pc)) {
            time += psx_fill_line(line, pc);
            shadow.end_by_fetch();
        }
        u32 address = cpu.gpr[Instruction{word}.rs()] + Instruction{word}.signed_immediate();
        time += pass_instruction(shadow, {word}, is_cached(pc), IS_SCRATCHPAD(address, 0));
        if (slot) break;
        slot = is_control_transfer({word});
    }
    return time;
}

bool states_differ(const State& translated, const State& interpreted, u32 pc) {
    if (stores_differ()) return true;
    const CPUState &a = interpreted.cpu, &b = translated.cpu;
    // Translated code that stops in a call's delay slot has already written the return address, and will run the call again.
    u32 word = 0, linked = 0;
    if (psx_peek_word(pc, &word) && is_control_transfer({word})) linked = written_register({word});
    for (u32 r = 1; r < 32; r++)
        if (r != linked && differ("reg", a.gpr[r], b.gpr[r], r)) return true;
    for (u32 r = 0; r < 32; r++) {
        if (differ("gte-data", a.gte_data[r], b.gte_data[r], r)) return true;
        if (differ("gte-ctrl", a.gte_ctrl[r], b.gte_ctrl[r], r)) return true;
    }
    for (u32 i = 0; i < sizeof interpreted.scratchpad; i++)
        if (differ("write-val", interpreted.scratchpad[i], translated.scratchpad[i], 0, 0, 0x1F800000 + i)) return true;
    if (differ("hi", a.hi, b.hi) || differ("lo", a.lo, b.lo)) return true;
    return differ("cycles", time_further_on(interpreted, pc), time_further_on(translated, pc));
}

// Interprets up to the address where translated code ended, and returns whether anything differs there.
bool interpreter_differs(CPUState* ctx, u32 pc, u32 end, const State& translated) {
    enum : u32 { AHEAD = 16, TOO_LATE = 256 };
    static State interpreted;
    s_interpreted.count = 0;
    LockstepDifference first = {};
    while (psx_cycle_count <= translated.cycle + TOO_LATE) {
        bool transferred;
        pc = interpreter_step(ctx, pc, &transferred);
        if (transferred) land_load_delay(ctx); // as interpreter_run does
        if (pc != end || psx_cycle_count + AHEAD < translated.cycle) continue;
        land_load_delay(ctx);
        save(ctx, interpreted);
        if (!states_differ(translated, interpreted, pc)) break;
        if (first.kind) continue;
        first = s_latest;
        s_interpreted_end = interpreted;
    }
    land_load_delay(ctx);
    ctx->pc = pc;
    if (pc == end && !states_differ(translated, interpreted, pc)) return false;
    if (first.kind) {
        s_latest = first;
    } else {
        differ("pc", pc, end);
        save(ctx, s_interpreted_end);
    }
    return true;
}

// Runs the stretch with both engines, and leaves the interpreter's result. Returns whether the results differ.
bool stretch_differs(CPUState* ctx, PsxCode code, u64 next, u32 cycles, End& end) {
    static State start;
    save(ctx, start);
    // The geometry engine records nothing, because only the interpreter's run counts.
    const int quiet = gte_replay_side_effects_begin();
    end = run_translated_stretch(ctx, code, next, cycles);
    if (quiet) gte_replay_side_effects_end();
    save(ctx, s_translated_end);
    undo(s_translated);
    if (!end.has_moved) return false;
    restore(ctx, start);
    translated_code_put_shadow(ctx, (u32)(next >> 32));
    g_ls_mode = INTERPRETED;
    bool differs = interpreter_differs(ctx, (u32)next, end.pc, s_translated_end);
    g_ls_mode = READY;
    return differs;
}

// Returns the last instruction of the block that writes the wrong register.
u32 find_writer(u32 block, u32 reg) {
    u32 found = block, word;
    for (u32 pc = block, slot = 0; psx_peek_word(pc, &word); pc += 4) {
        if (written_register({word}) == reg && reg) found = pc;
        if (slot) break;
        slot = is_control_transfer({word});
    }
    return found;
}

// Finds the shortest stretch that goes wrong. The last block of that stretch is the wrong one.
void narrow_down(CPUState* ctx, const State& start, PsxCode code, u64 next, u32 cycles) {
    u32 block = (u32)next;
    for (u32 n = 0; n <= cycles; n++) {
        End end;
        undo(s_interpreted);
        restore(ctx, start);
        if (stretch_differs(ctx, code, next, n, end)) break;
        block = end.pc;
    }
    s_difference = s_latest;
    s_difference.frame = (u32)interrupts_vblank_count();
    s_difference.block = block;
    std::copy_n(s_interpreted_end.cpu.gpr, 32, s_difference.interpreted);
    std::copy_n(s_translated_end.cpu.gpr, 32, s_difference.translated);
    if (!s_difference.pc) s_difference.pc = find_writer(block, s_difference.reg);
}

} // namespace

bool lockstep_is_recording() { return g_ls_mode == TRANSLATED; }

void lockstep_end_stretch(u32 pc) {
    s_end.pc = pc;
    jump_to(s_return_point);
}

void lockstep_note_store(u32 index, u32 size, u32 value) {
    if (g_ls_mode != TRANSLATED && g_ls_mode != INTERPRETED) return;
    Stores& stores = g_ls_mode == TRANSLATED ? s_translated : s_interpreted;
    if (stores.count == MAX_STORES) return;
    u32 old = 0, mask = size == 4 ? ~0u : (1u << 8 * size) - 1;
    memcpy(&old, g_psx_ram + index, size);
    stores.list[stores.count++] = {index, size, value & mask, old, g_debug_last_store_pc};
}

bool lockstep_needs_every_entry(u32 entry) { return RARELY(g_ls_mode) && s_judge && s_judge->wants(entry); }

bool lockstep_wants_to_check(u32 entry) {
    u64 frame = interrupts_vblank_count();
    if (frame < s_first || frame > s_last || (s_judge && !s_judge->wants(entry))) return false;
    if (s_only_counts) {
        s_counters.checked++;
        return false;
    }
    for (u8& watch : g_psx_block_watch) watch |= WATCH_LOCKSTEP;
    return true;
}

static bool check(CPUState* ctx, PsxCode code, u64 next) {
    static State start;
    save(ctx, start);
    s_random = s_random * 1664525 + 1013904223;
    u32 cycles = (s_random >> 16) % (s_random >> 28 ? (u32)SHORT_STRETCH : (u32)LONG_STRETCH);
    End end;
    bool differs = stretch_differs(ctx, code, next, cycles, end);
    if (!end.has_moved) {
        s_counters.skipped++;
        restore(ctx, start);
        translated_code_put_shadow(ctx, (u32)(next >> 32));
        return false;
    }
    s_counters.checked++;
    if (!differs) {
        if (s_judge) s_judge->agreed((u32)next);
        return true;
    }
    narrow_down(ctx, start, code, next, cycles);
    if (s_judge) {
        s_judge->differed(s_difference, {&s_interpreted_end.cpu, s_interpreted_end.cycle - start.cycle, s_interpreted.count},
                          {&s_translated_end.cpu, s_translated_end.cycle - start.cycle, s_translated.count});
    } else {
        ls_set_window(0, 0);
    }
    return true;
}

// Both engines run at the console's speed, because the cycles of a faster processor are fractions on the counter.
bool lockstep_run(CPUState* ctx, PsxCode code, u64 next) {
    const u32 speed = std::exchange(g_psx_gcs_recip_q16, CONSOLE_SPEED);
    const u64 start = psx_cycle_count;
    const bool has_moved = check(ctx, code, next);
    g_psx_gcs_recip_q16 = speed;
    g_psx_stretch_start = start;
    psx_stretch_end(psx_cycle_count);
    return has_moved;
}

// --- Results ---

void ls_set_window(u32 first, u32 last) {
    s_first = first;
    s_last = last;
    g_ls_mode = last ? READY : OFF;
    if (last) translated_code_forbid_all(); // so that all of it is entered, and checked, again
    for (u8& watch : g_psx_block_watch) watch &= (u8)~WATCH_LOCKSTEP;
}
void ls_set_record_only(bool on) { s_only_counts = on; }
const LockstepDifference& ls_difference() { return s_difference; }
void lockstep_set_judge(const LockstepJudge* judge) { s_judge = judge; }
LockstepCounters lockstep_counters() { return {s_counters.checked, s_counters.skipped, s_first, s_last}; }

std::string ls_get_trace_json() {
    const LockstepDifference& d = s_difference;
    std::string text = "\"div_idx\":" + std::to_string(d.same_stores) + ",\"trace\":[";
    for (u32 r = 1; r < 32; r++) {
        if (d.interpreted[r] == d.translated[r]) continue;
        char entry[32];
        snprintf(entry, sizeof entry, "%s\"r%u:%08X=%08X\"", text.back() == '[' ? "" : ",", r, d.interpreted[r],
                 d.translated[r]);
        text += entry;
    }
    return text + "]";
}

int ls_get_diverge_json(char* buffer, int size) {
    const LockstepDifference& d = s_difference;
    return snprintf(buffer, (size_t)size,
                    "{\"found\":%d,\"kind\":\"%s\",\"frame\":%u,\"block\":\"0x%08X\",\"pc\":\"0x%08X\","
                    "\"addr\":\"0x%08X\",\"interp_expected\":\"0x%08llX\",\"compiled_actual\":\"0x%08llX\","
                    "\"reg\":%u,\"blocks_checked\":%llu,\"window\":[%u,%u],%s}",
                    d.found(), d.kind, d.frame, d.block, d.pc, d.address, (unsigned long long)d.expected,
                    (unsigned long long)d.actual, d.reg, (unsigned long long)s_counters.checked, s_first, s_last,
                    ls_get_trace_json().c_str());
}
