// Records the guest's latest instructions. Recording can stop when the guest reaches a certain address, so that the ring shows
// how the guest got there. While this is armed, everything is interpreted, one instruction at a time.
#pragma once

#include "common/ring.h"
#include "runtime/include/cpu_state.h"

struct InstructionRecord {
    u64 cycle;
    u32 pc, instruction;
    u32 frame;
    u32 gpr[32]; // registers before the instruction ran
};
enum : u32 { INSTRUCTION_RECORDS = 65536 };
extern Ring<InstructionRecord> g_instruction_trace;

bool instruction_trace_arm(bool on);
// Only records instructions in this range of physical addresses. `high` is exclusive.
void instruction_trace_gate(u32 low, u32 high);

// A function that is called before each instruction, except for those in delay slots. It is also called outside the gate's
// range, and while nothing is recorded. Null removes the watcher.
using InstructionWatcher = void (*)(const CPUState* cpu, u32 pc);
void instruction_trace_watch(InstructionWatcher watcher);

struct InstructionFreeze {
    u32 address; // physical address; 0 if none
    u32 nth, count;
    bool frozen;
    u32 gpr[32]; // registers at the moment when recording stopped
    u32 thread;  // control block of the running thread
};
// Stops recording when the guest reaches the address for the nth time. Address 0 means that recording never stops.
void instruction_trace_freeze_at(u32 address, u32 nth);
const InstructionFreeze& instruction_trace_freeze();

// --- For the interpreter ---
extern bool g_instruction_trace_wanted;
void instruction_trace_push(const CPUState* cpu, u32 pc);
inline void instruction_trace_note(const CPUState* cpu, u32 pc) {
    if (__builtin_expect(g_instruction_trace_wanted, false)) instruction_trace_push(cpu, pc);
}
