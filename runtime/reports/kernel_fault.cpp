#include "runtime/reports/kernel_fault.h"

#include "runtime/core/dispatch.h"
#include "runtime/core/threads.h"
#include "runtime/core/traps.h"

#include <cstdio>

static char s_reason[128]; // empty if there was no fault
static CPUState s_program; // state of the program at the fault

// Saves the state right away. The kernel is about to print its message, which changes the registers that are stored for the
// thread.
static void note_fault(CPUState* cpu, void*) {
    const char kind = char(cpu->gpr[4]);
    const int length =
        snprintf(s_reason, sizeof s_reason, "the guest's kernel gave up: system error %c %d", kind, int(cpu->gpr[5]));
    s_program = *cpu;
    const u32 thread = psx_sched_current_tcb(cpu);
    if (kind != 'E' || !thread) return; // the fault wasn't caused by an exception
    s_program.pc = psx_restore_context_from_tcb(&s_program, thread);
    snprintf(s_reason + length, sizeof s_reason - size_t(length), ", cause 0x%08X at 0x%08X, ra 0x%08X",
             s_program.cop0[COP0_CAUSE], s_program.pc, s_program.gpr[31]);
}

void kernel_fault_watch(u32 system_error) { psx_set_stop_address(1, system_error, note_fault, nullptr); }

void kernel_fault_report(CPUState* cpu) {
    if (!*s_reason) return;
    *cpu = s_program; // the kernel's own registers say nothing about the crash
    trap_crash(s_reason);
}
