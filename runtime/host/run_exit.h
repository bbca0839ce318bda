// The guest's run, and everything after it.
#pragma once

#include "runtime/include/cpu_state.h"

#include <string>

// Runs the guest until it ends or the player wants the end, leaves an account of it, and closes everything. Returns the
// program's exit code.
int run_and_exit(CPUState* cpu);

void shutdown_runtime();

// Starts the program anew, with its launcher or straight into the game. The launcher tells what ended the match that the
// player comes from; "" when there was none. Returns only if that fails: the program's exit code.
int start_anew(bool with_launcher, const std::string& match_end = "");
// The disc that it goes on with: the player may have chosen another than the command line's.
void start_anew_with_disc(const std::string& disc);
