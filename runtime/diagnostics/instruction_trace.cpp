#include "runtime/diagnostics/instruction_trace.h"

#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/diagnostics/thread_trace.h"
#include "runtime/memory/memory.h"

#include <cstring>

Ring<InstructionRecord> g_instruction_trace;
static TraceRange s_gate = {0, ~0u};
static InstructionFreeze s_freeze;
static InstructionWatcher s_watcher;
bool g_instruction_trace_wanted;

static void update_wanted() {
    g_instruction_trace_wanted = g_instruction_trace.armed() || s_watcher;
    g_psx_slow_access = g_instruction_trace_wanted ? g_psx_slow_access | SLOW_INSTRUCTION_TRACE
                                                   : g_psx_slow_access & ~u32(SLOW_INSTRUCTION_TRACE);
}

bool instruction_trace_arm(bool on) {
    if (on != g_instruction_trace.armed())
        on ? void(g_instruction_trace.arm(INSTRUCTION_RECORDS)) : g_instruction_trace.disarm();
    update_wanted();
    return on == g_instruction_trace.armed();
}

void instruction_trace_watch(InstructionWatcher watcher) {
    s_watcher = watcher;
    update_wanted();
}

void instruction_trace_gate(u32 low, u32 high) { s_gate = {low, high}; }

void instruction_trace_push(const CPUState* cpu, u32 pc) {
    if (s_watcher) s_watcher(cpu, pc);
    if (!g_instruction_trace.armed() || !s_gate.holds(physical_address(pc))) return;
    InstructionRecord record = {psx_cycle_count, pc, 0, u32(interrupts_vblank_count()), {}};
    psx_peek_code(pc, &record.instruction);
    memcpy(record.gpr, cpu->gpr, sizeof record.gpr);
    g_instruction_trace.push(record);
}

// --- Freezing ---

static void arrive(CPUState* cpu, void*) {
    if (s_freeze.frozen || ++s_freeze.count < s_freeze.nth) return;
    s_freeze.frozen = true;
    memcpy(s_freeze.gpr, cpu->gpr, sizeof s_freeze.gpr);
    s_freeze.thread = thread_trace_current();
    instruction_trace_arm(false);
}

void instruction_trace_freeze_at(u32 address, u32 nth) {
    if (s_freeze.address) dispatch_cancel_call_at(s_freeze.address, arrive, nullptr);
    s_freeze = {physical_address(address), nth, 0, false, {}, 0};
    if (s_freeze.address) dispatch_call_at(s_freeze.address, arrive, nullptr);
}
const InstructionFreeze& instruction_trace_freeze() { return s_freeze; }
