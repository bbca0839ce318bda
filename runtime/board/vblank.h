// The vertical blank: 60 or 50 times a second it interrupts the guest, and the host gets its frame.
#pragma once

#include "common/types.h"

void vblank_init();
// Call after loading a savestate: treats a card exchange in progress as if it had just started.
void vblank_resync();

// 1 while a memory card exchange delays the vertical blank; a network session's frame waits for it, too.
int sio_hold_present_for_card();
// Called at each vertical blank, after the host's frame: moves sound to the host.
void psx_set_midframe_audio_pump(void (*pump)());

// --- Guest time ---
void interrupts_advance_cycles(u32 cycles);
u32 interrupts_cycles_to_event();
u32 interrupts_cycles_to_vblank_irq(u32 mask);
