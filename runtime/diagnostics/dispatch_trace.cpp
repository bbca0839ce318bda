#include "runtime/diagnostics/dispatch_trace.h"

#include "common/text.h"
#include "platform/environment.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/diagnostics/thread_trace.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/include/guest_runtime.h"
#include "runtime/memory/memory.h"

DispatchTailEntry g_disp_tail[DISPATCH_TAIL_ENTRIES];
u64 g_disp_tail_seq;
u32 g_fntrace_wanted;
u32 g_fntrace_last_sp;
StackDomainRecord g_spdom_ring[STACK_DOMAIN_RECORDS];
u64 g_spdom_seq;

namespace {

enum Wanted : u32 {
    WANTED_START = 1,
    WANTED_ARMED = 2,
    WANTED_ALL = 4,
    WANTED_CALLS = 8, // set by fntrace_watch_calls
    WANTED_RANGE = 16,
    WANTED_PARITY = 32
};
enum : u32 { MAX_ARMED = 32, RECORD_ALL = 0xFFFFFFFF };

void (*s_on_call)(CPUState* cpu, u32 address);
u32 s_armed[MAX_ARMED], s_armed_count;
u32 s_range_low, s_range_high;
Ring<FunctionTraceRecord> s_ring;

void set_wanted(u32 bit, bool on) {
    g_fntrace_wanted = on ? g_fntrace_wanted | bit : g_fntrace_wanted & ~bit;
    dispatch_see_calls(g_fntrace_wanted & (WANTED_CALLS | WANTED_RANGE));
}

bool arm_ring() { return s_ring.armed() || s_ring.arm(FNTRACE_RECORDS); }

void record_stack_domain(CPUState* cpu, u32 address) {
    u32 sp = cpu->gpr[29], previous = g_fntrace_last_sp;
    g_fntrace_last_sp = sp;
    if (!previous) return;
    g_spdom_ring[g_spdom_seq % STACK_DOMAIN_RECORDS] = {g_spdom_seq,
                                                        psx_cycle_count,
                                                        previous,
                                                        sp,
                                                        address,
                                                        cpu->gpr[31],
                                                        thread_trace_current(),
                                                        (u32)interrupts_vblank_count()};
    g_spdom_seq++;
}

bool is_armed(u32 address) {
    if (g_fntrace_wanted & WANTED_ALL) return true;
    for (u32 i = 0; i < s_armed_count; i++)
        if (s_armed[i] == address) return true;
    return false;
}

void record_function(const CPUState* cpu, u32 address) {
    enum : u32 { NOWHERE = 0x40 };
    const u32* r = cpu->gpr;
    s_ring.push(
        {(u32)interrupts_vblank_count(), address, r[31], r[4], r[5], r[6], r[7], r[9], r[16], r[17], r[18], r[19], r[29]});
    if (physical_address(address) < NOWHERE) s_ring.disarm();
}

// Returns whether the guest has just called the function at `address`. The dispatcher also continues in the middle of
// functions, so this looks for a call instruction before the return address.
bool was_called(const CPUState* cpu, u32 address) {
    u32 word = 0;
    const u32 place = cpu->gpr[31] - 8;
    if (!psx_peek_word(place, &word)) return false;
    const Instruction call = {word};
    return call.opcode() == OP_JAL ? call.jump_target(place) == address
                                   : call.opcode() == OP_SPECIAL && call.function() == FN_JALR;
}

} // namespace

void fntrace_record_slow(CPUState* cpu, u32 address) {
    if ((g_fntrace_last_sp ^ cpu->gpr[29]) > 0xFFFF) record_stack_domain(cpu, address);
    if (g_fntrace_wanted & WANTED_START) game_start_check(cpu, address);
    if (g_fntrace_wanted & WANTED_PARITY) parity_trace_note(cpu, THREAD_DISPATCH, address);
    const bool is_call = (g_fntrace_wanted & (WANTED_CALLS | WANTED_RANGE)) && was_called(cpu, address);
    const bool in_range = is_call && address - s_range_low < s_range_high - s_range_low;
    if (in_range || ((g_fntrace_wanted & (WANTED_ARMED | WANTED_ALL)) && is_armed(address))) record_function(cpu, address);
    if (is_call && s_on_call) s_on_call(cpu, address);
}

void fntrace_watch_calls(void (*called)(CPUState* cpu, u32 address)) {
    s_on_call = called;
    set_wanted(WANTED_CALLS, called != nullptr);
}

void fntrace_watch_start(bool on) { set_wanted(WANTED_START, on); }

// --- Armed functions ---

Ring<FunctionTraceRecord>& fntrace_ring() { return s_ring; }

void fntrace_init() {
    if (env_on("PSX_FNTRACE_ALL")) fntrace_arm(RECORD_ALL);
}

bool fntrace_records_all() { return s_ring.armed() && g_fntrace_wanted & WANTED_ALL; }

void fntrace_arm(u32 address) {
    if (address == 0) return fntrace_arm_clear();
    if (!arm_ring()) return;
    if (address == RECORD_ALL) return set_wanted(WANTED_ALL, true);
    for (u32 i = 0; i < s_armed_count; i++)
        if (s_armed[i] == address) return;
    if (s_armed_count == MAX_ARMED) return;
    s_armed[s_armed_count++] = address;
    dispatch_watch_address(address); // otherwise, interpreted callers would bypass the dispatcher
    set_wanted(WANTED_ARMED, true);
}

void fntrace_arm_clear() {
    while (s_armed_count) dispatch_unwatch_address(s_armed[--s_armed_count]);
    set_wanted(WANTED_ARMED | WANTED_ALL, false);
}

u32 fntrace_arm_count() { return s_armed_count; }
u32 fntrace_arm_get(u32 index) { return index < s_armed_count ? s_armed[index] : 0; }
void fntrace_clear() {
    if (s_ring.capacity()) s_ring.arm(FNTRACE_RECORDS);
}

void fntrace_arm_range(u32 low, u32 high) {
    s_range_low = low;
    s_range_high = high;
    set_wanted(WANTED_RANGE, low < high && arm_ring());
}

void fntrace_watch_dispatches(bool on) { set_wanted(WANTED_PARITY, on); }

void fntrace_arm_from_env(const char* name) {
    if (same_in_any_case(env_text(name), "ALL")) return fntrace_arm(RECORD_ALL);
    for (const u32 address : env_addresses(name)) fntrace_arm(address);
}
