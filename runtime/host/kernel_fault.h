// A guest program that crashes ends up in our own kernel, which tells about it on its console and then ends the program. On a
// console the machine would hang.
#pragma once

#include "runtime/include/cpu_state.h"

// With our own kernel only, whose function of that name this is.
void kernel_fault_watch(u32 system_error);
// For whoever is told that the program has ended. After such a fault it reports the crash and doesn't return.
void kernel_fault_report(CPUState* cpu);
