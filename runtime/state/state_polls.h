// What this folder does at the guest's block ends. Each may put another state into the machine and then doesn't return.
#pragma once

#include "runtime/include/cpu_state.h"

// Registers the functions below. Call when any of them is first needed; further calls do nothing.
void state_polls_start();

void savestate_poll(CPUState* cpu, u32 pc);
void psx_rewind_poll(CPUState* cpu, u32 pc);
void psx_selfcheck_poll(CPUState* cpu, u32 pc);

// Call before making or loading a state. Returns true if that has to wait, usually because the guest is saving on a memory
// card. If the player has requested it, they are told about the delay.
bool state_has_to_wait(bool is_requested);

// Whether the guest can be resumed at this address. Not at exception vectors and the like, which only the processor enters.
bool state_can_resume_at(u32 pc);
