// The vertical blank: 60 or 50 times a second it interrupts the guest, and the host gets its frame.
#pragma once

#include "common/types.h"

void vblank_init();
// Call this after loading a savestate. A card exchange in progress is treated as if it had just started.
void vblank_resync();

// Returns 1 while a memory card exchange delays the vertical blank. A network session's frame waits for the exchange, too.
int sio_hold_present_for_card();
// Sets the function that moves sound to the host. It is called at each vertical blank, after the host's frame.
void psx_set_midframe_audio_pump(void (*pump)());

// --- Guest time ---
void interrupts_advance_cycles(u32 cycles);
u32 interrupts_cycles_to_event();
u32 interrupts_cycles_to_vblank_irq(u32 mask);
