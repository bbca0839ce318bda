// Whether the game proper has started, or the BIOS or a loader still runs. It is part of the machine's state; mods, hurried loads
// and the wide picture go by it.
#pragma once

#include "runtime/include/cpu_state.h"

bool game_has_started();

void game_start_expect(u32 entry); // its entry address; 0: not known
// Called once, right before the game's first instruction: what the host does for the game it knows. `is_there` is asked
// first: a loader may use the game's addresses before it.
void game_start_call(bool (*is_there)(), void (*started)(CPUState* cpu));
void game_start_restore(bool started); // for savestates: none of the start's effects
void game_start_now(CPUState* cpu);
void game_start_look(CPUState* cpu, u32 address); // the dispatcher goes there
