// Runs the guest, and then ends or restarts the program.
#pragma once

#include "runtime/include/cpu_state.h"

#include <string>

// Runs the guest until it ends or the player quits, writes a trace of how it ended, and shuts everything down. Returns the
// program's exit code.
int run_and_exit(CPUState* cpu);

void shutdown_runtime();

// Restarts the program, with its launcher or straight into the game. `match_end` is the reason why a netplay match has ended or
// can't start; the launcher shows it. Only returns on failure, with the exit code.
int restart_program(bool with_launcher, const std::string& match_end = "");
