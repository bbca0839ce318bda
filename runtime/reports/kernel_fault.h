// Reports crashes of guest programs. Our own kernel catches them, prints a message to its console and ends the program; a real
// console would hang.
#pragma once

#include "runtime/include/cpu_state.h"

// Starts to watch for crashes. Only works with our own kernel. `system_error` is the address of the kernel's function of that
// name.
void kernel_fault_watch(u32 system_error);
// Call when the guest's program has ended. If it has crashed, the function reports that and doesn't return.
void kernel_fault_report(CPUState* cpu);
