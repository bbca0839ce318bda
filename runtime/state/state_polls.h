// What this folder does at the guest's block ends. Each may put another state into the machine and then doesn't return.
#pragma once

#include "runtime/include/cpu_state.h"

// From the first start of anything here on. More calls do nothing.
void state_polls_start();

void savestate_poll(CPUState* cpu, u32 pc);
void psx_rewind_poll(CPUState* cpu, u32 pc);
void psx_selfcheck_poll(CPUState* cpu, u32 pc);

// Before a state is made or loaded: whether the guest saves first. If the player has asked for it, he hears why nothing happens yet.
bool state_has_to_wait(bool is_asked_for);

// Exception vectors and the like are entered by the processor alone.
bool state_can_resume_at(u32 pc);
