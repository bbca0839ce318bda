// Records switches between the guest's threads. For comparisons with another run, there is also the parity trace. It contains
// each dispatch and each switch, together with chosen words of memory.
#pragma once

#include "common/ring.h"
#include "runtime/include/cpu_state.h"

// --- Threads ---
enum ThreadEventKind : u32 {
    THREAD_DISPATCH, // only recorded in the parity trace
    THREAD_SAVE,
    THREAD_RESTORE,
    THREAD_SAME = 5,
    THREAD_TRIGGER = 6, // only recorded in the parity trace
    THREAD_SWITCH = 8,
    // A switch that was requested in an interrupt handler. The interrupted thread continues instead.
    THREAD_IN_HANDLER = 30
};
const char* thread_event_name(u32 kind);
// Returns the control block of the running thread. Returns 0 before the kernel has any threads.
u32 thread_trace_current();

struct ThreadEvent {
    u64 cycle;
    u32 kind;
    u32 current, target; // control blocks of the running thread and of the target thread
    u32 pc;              // address at which a thread continues, or requests a switch
    u32 ra, sp, a0, a1, a2, a3, s0, s1, s2, s3;
    u32 current_state, target_state;
    u32 saved_pc, saved_status, saved_sp, saved_ra; // saved registers of the target thread
    u32 saved_a[4], saved_s[4];
    u32 status, epc, i_stat, i_mask;
    u32 function, store_pc;
    u32 frame;
    bool in_exception;
};
enum : u32 { THREAD_EVENTS = 65536 };
void thread_trace_arm(); // does nothing if already armed
Ring<ThreadEvent>& thread_trace();

// --- Parity ---
enum : u32 { PARITY_WORDS = 6, PARITY_EVENTS = 131072 };
struct ParityChoice {
    u32 thread;              // control block of the thread to record; 0 for every thread
    u32 trigger;             // address of the dispatch that ends the recording; 0 if none
    u32 words[PARITY_WORDS]; // addresses of the words to record; 0 if unused
};
struct ParityEvent {
    u64 cycle;
    u32 frame, kind;
    u32 thread; // control block of the running thread
    u32 pc, ra, sp;
    u32 saved_pc, state; // saved PC and state of the chosen thread; 0 if none is chosen
    u32 values[PARITY_WORDS];
};
void parity_trace_choose(const ParityChoice& choice);
const ParityChoice& parity_trace_choice();
// Starts or stops recording. Starting also makes access_trace.h record stores into the chosen words.
bool parity_trace_arm(bool on);
void parity_trace_reset(); // starts recording again, even after the trigger
bool parity_trace_is_armed();
// Returns whether recording has ended because the guest reached the trigger.
bool parity_trace_is_frozen();
Ring<ParityEvent>& parity_trace();

// Reads the settings from the environment. PSX_PARITY_TRACE=1 records from power-on, and PSX_PARITY_TCB, PSX_PARITY_TRIGGER and
// PSX_PARITY_WATCH choose what to record. PSX_PARITY_TRACE=1 and PSX_DEVTRACE=1 also arm the ring of device events
// (event_ring.h).
void parity_trace_init();

// --- For code that reports events ---
extern bool g_thread_events_wanted;
void thread_trace_push(const CPUState* cpu, u32 kind, u32 target, u32 pc);
inline void thread_trace_note(const CPUState* cpu, ThreadEventKind kind, u32 target, u32 pc) {
    if (__builtin_expect(g_thread_events_wanted, false)) thread_trace_push(cpu, kind, target, pc);
}
void parity_trace_note(const CPUState* cpu, u32 kind, u32 pc);
