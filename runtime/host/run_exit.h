// The guest's run, and everything after it.
#pragma once

#include "runtime/include/cpu_state.h"

#include <string>

// Runs the guest until it ends or the player quits, writes a trace of how it ended, and shuts everything down. Returns the
// program's exit code.
int run_and_exit(CPUState* cpu);

void shutdown_runtime();

// Restarts the program, with its launcher or straight into the game. `match_end`: why a netplay match has ended or can't start,
// for the launcher to show. Returns only on failure, with the exit code.
int restart_program(bool with_launcher, const std::string& match_end = "");
