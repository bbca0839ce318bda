// Knows whether the game itself has started, or the BIOS or a loader is still running. This is part of the machine's state;
// mods, load acceleration and widescreen depend on it.
#pragma once

#include "runtime/include/cpu_state.h"

bool game_has_started();

void game_start_expect(u32 entry); // sets the game's entry address; 0 if it isn't known
// Sets a function that is called when the game starts, right before its first instruction, so that the host can do what this
// game needs. `is_there` has to confirm first that the game is in memory, because a loader may use the same addresses before.
void game_start_call(bool (*is_there)(), void (*started)(CPUState* cpu));
void game_start_restore(bool started); // for savestates: doesn't call `started`
void game_start_now(CPUState* cpu);
void game_start_check(CPUState* cpu, u32 address); // called by the dispatcher for the address that it goes to
