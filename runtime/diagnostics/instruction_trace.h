// The guest's latest instructions. Recording can stop when the guest reaches a certain address: the ring then shows how it got
// there. While this is armed, everything is interpreted, one instruction at a time.
#pragma once

#include "common/ring.h"
#include "runtime/include/cpu_state.h"

struct InstructionRecord {
    u64 cycle;
    u32 pc, instruction;
    u32 frame;
    u32 gpr[32]; // before it ran
};
enum : u32 { INSTRUCTION_RECORDS = 65536 };
extern Ring<InstructionRecord> g_instruction_trace;

bool instruction_trace_arm(bool on);
void instruction_trace_gate(u32 low, u32 high); // records only this range; physical, `high` is exclusive

// Called before each instruction, except for those in delay slots; also outside the gate's range, and while nothing is
// recorded. Null: none.
using InstructionWatcher = void (*)(const CPUState* cpu, u32 pc);
void instruction_trace_watch(InstructionWatcher watcher);

struct InstructionFreeze {
    u32 address; // physical; 0: none
    u32 nth, count;
    bool frozen;
    u32 gpr[32]; // at that moment
    u32 thread;  // its control block
};
// Stops recording when the guest reaches the address for the nth time. Address 0: never.
void instruction_trace_freeze_at(u32 address, u32 nth);
const InstructionFreeze& instruction_trace_freeze();

// --- For the interpreter ---
extern bool g_instruction_trace_wanted;
void instruction_trace_push(const CPUState* cpu, u32 pc);
inline void instruction_trace_note(const CPUState* cpu, u32 pc) {
    if (__builtin_expect(g_instruction_trace_wanted, false)) instruction_trace_push(cpu, pc);
}
