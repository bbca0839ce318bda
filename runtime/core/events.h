// Events of guest time that belong to no device: the vertical blank, and the sample clock while the guest waits
// for an interrupt of the sound chip.
#pragma once

#include "common/types.h"

// --- Vertical blank ---
u32 interrupts_cycles_to_vblank(); // 0 when one is due
u32 interrupts_get_cycles_since_vblank();
void interrupts_set_cycles_since_vblank(u32 cycles);
u64 interrupts_vblank_count();
void interrupts_set_vblank_count(u64 count);
void interrupts_events_init();
// Takes the serial port as it stands for the start of its exchange. After a savestate was loaded.
void interrupts_events_resync();
// 1 while a card exchange goes on that holds the vertical blank back; a session's frame waits for it, too.
int sio_hold_present_for_card();
// Called at each vertical blank, after the host's frame: moves sound to the host.
void psx_set_midframe_audio_pump(void (*pump)());

// --- Rows of the device table ---
void interrupts_advance_cycles(u32 cycles);
u32 interrupts_cycles_to_event();
u32 interrupts_cycles_to_vblank_irq(u32 mask);

void psx_spu_sample_event_service(u32 cycles);
u32 psx_spu_sample_event_cycles_to_next();
u32 psx_spu_sample_event_cycles_to_irq(u32 mask);
