// Polls that are called at the guest's block ends, and functions that they need. Each poll may put another state into the
// machine, and doesn't return in that case.
#pragma once

#include "runtime/include/cpu_state.h"

// Registers the three polls below. Must be called before any of them is needed. Further calls have no effect.
void state_polls_start();

void savestate_poll(CPUState* cpu, u32 pc);
void psx_rewind_poll(CPUState* cpu, u32 pc);
void psx_selfcheck_poll(CPUState* cpu, u32 pc);

// Must be called before a state is saved or loaded. Returns true if that has to wait, usually because the guest is saving on a
// memory card. If the player has requested the state, they are told about the delay.
bool state_has_to_wait(bool is_requested);

// Returns true if the guest can be resumed at this address. This isn't possible at exception vectors and similar places, which
// only the processor enters.
bool state_can_resume_at(u32 pc);
