// The guest's run, and everything after it.
#pragma once

#include "runtime/include/cpu_state.h"

// Runs the guest until it ends or the player wants the end, leaves an account of it, and closes everything. Returns the
// program's exit code.
int run_and_exit(CPUState* cpu);

void shutdown_runtime();
