// Records the guest's calls, jumps and returns that go through the dispatcher. The latest ones are always kept, for crash
// reports. A long trace contains the calls of armed functions.
#pragma once

#include "common/ring.h"
#include "runtime/include/cpu_state.h"
#include "runtime/include/guest_cycles.h"

struct DispatchTailEntry {
    u64 cycle;
    u32 address, ra, sp;
};
enum : u32 { DISPATCH_TAIL_ENTRIES = 128 };
extern DispatchTailEntry g_disp_tail[DISPATCH_TAIL_ENTRIES];
extern u64 g_disp_tail_seq;

extern u32 g_fntrace_wanted; // nonzero if something looks at every dispatch
extern u32 g_fntrace_last_sp;
void fntrace_record_slow(CPUState* cpu, u32 address);

inline void fntrace_record(CPUState* cpu, u32 address) {
    u32 sp = cpu->gpr[29];
    g_disp_tail[g_disp_tail_seq++ % DISPATCH_TAIL_ENTRIES] = {psx_cycle_count, address, cpu->gpr[31], sp};
    if (((g_fntrace_last_sp ^ sp) > 0xFFFF) | (g_fntrace_wanted != 0)) fntrace_record_slow(cpu, address);
}

// --- Every call ---
// Makes `called` run before each guest function that is called. `called` may change the registers. All calls then go through
// the dispatcher, so everything runs slower. Null turns this off.
void fntrace_watch_calls(void (*called)(CPUState* cpu, u32 address));

void fntrace_watch_start(bool on); // while this is on, game_start_check sees every dispatch

// --- Armed functions ---
// The function that the guest entered, and some registers at that moment.
struct FunctionTraceRecord {
    u32 frame, address, ra, a0, a1, a2, a3, t1, s0, s1, s2, s3, sp;
};
enum : u32 { FNTRACE_RECORDS = 1 << 22 };
// Recording stops when the guest jumps to an address below 0x40, where there is no code.
Ring<FunctionTraceRecord>& fntrace_ring();
bool fntrace_records_all(); // true if every dispatch is recorded, not only armed functions

void fntrace_init();           // PSX_FNTRACE_ALL=1 records every dispatch from the start
void fntrace_arm(u32 address); // 0 disarms all, 0xFFFFFFFF records every dispatch
void fntrace_arm_clear();
void fntrace_arm_from_env(const char* name);
u32 fntrace_arm_count();
u32 fntrace_arm_get(u32 index);
void fntrace_clear();
// Records every call of a function from `low` up to but not including `high`. Everything runs slower meanwhile. Two equal
// addresses turn this off.
void fntrace_arm_range(u32 low, u32 high);
// Reports each dispatch to the parity trace (thread_trace.h).
void fntrace_watch_dispatches(bool on);

// --- Stack pointer moves to another 64 KiB ---
struct StackDomainRecord {
    u64 sequence, cycle;
    u32 previous_sp, sp, address, ra, thread, frame;
};
enum : u32 { STACK_DOMAIN_RECORDS = 512 };
extern StackDomainRecord g_spdom_ring[STACK_DOMAIN_RECORDS];
extern u64 g_spdom_seq;
