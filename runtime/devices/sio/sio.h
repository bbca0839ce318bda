// Serial port 0: controllers and memory cards.
#pragma once

#include "common/types.h"

void sio_init();
u32 sio_read(u32 address);
void sio_write(u32 address, u32 value);
// Brings the port up to date before the interrupt status is read.
void sio_tick(int cycles);

void sio_advance(u32 cycles);
u32 sio_cycles_to_irq(u32 mask);

// Rises whenever a transfer moves on.
i32 sio_get_seq();
int sio_card_protocol_active();
// Told of every change of the interrupt mask.
void sio_card_handoff_on_imask(u32 old_mask, u32 new_mask);
