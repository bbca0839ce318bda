// What this folder does at the guest's block ends. Each may put another state into the machine and then doesn't return.
#pragma once

#include "runtime/include/cpu_state.h"

// From the first start of anything here on. More calls do nothing.
void state_polls_start();

void savestate_poll(CPUState* cpu, u32 pc);
void psx_rewind_poll(CPUState* cpu, u32 pc);
void psx_selfcheck_poll(CPUState* cpu, u32 pc);

// A player's game that saves on a memory card finishes that first. Replaced by another state, it would leave half a save. Kept as
// a state, it would go on saving once that is loaded, over whatever the card has got since.
void state_let_saves_end(bool on);
bool state_guest_is_saving();
bool state_has_to_wait(); // the same for what the player asked for: he hears why nothing happens yet

// Exception vectors and the like are entered by the processor alone.
bool state_can_resume_at(u32 pc);
