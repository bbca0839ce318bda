// Serial port 0, where the two controllers and the two memory cards are connected. The guest selects a port and
// exchanges bytes with a device there; a device that wants the next byte acknowledges, which raises an interrupt.
#pragma once

#include "common/types.h"

void sio_init();

// Registers 0x1F801040 to 0x1F80104E.
u32 sio_read(u32 address);
void sio_write(u32 address, u32 value);

// --- Guest time ---
void sio_advance(u32 cycles);
// To the next step of a transfer; all ones while the mask hides the interrupt.
u32 sio_cycles_to_irq(u32 mask);
void sio_tick(int cycles); // called with 0 before the guest reads the interrupt status

// --- Savestates. A section that is refused changes nothing. What the player presses isn't in it ---
u32 sio_snapshot_bytes();
void sio_snapshot_write(u8* out);
bool sio_snapshot_validate(const u8* data, u32 size);
bool sio_snapshot_read(const u8* data, u32 size);

// --- The one question before the guest is ended, replaced or recorded ---
// Whether it is in the midst of a save on a memory card. Cut short, that leaves half a save there. Recorded, the guest would go on
// with that save whenever it comes back, over whatever the card has got since. Some games pause for seconds within a save, so it
// counts as over three seconds after the last write. Of a game that saves all the time only one save is waited for;
// one that never pauses has no end to wait for.
bool sio_guest_is_saving();

// --- What others watch ---
i32 sio_get_seq(); // rises with every exchanged byte
int sio_card_protocol_active();
void sio_card_handoff_on_imask(u32 old_mask, u32 new_mask); // told of every change of the interrupt mask
