// Serial port 0, to which the two controllers and the two memory cards are connected. The guest selects a port and exchanges
// bytes with a device there. If the device wants another byte, it acknowledges the last one, which raises an interrupt.
#pragma once

#include "common/types.h"

void sio_init();

// Registers 0x1F801040 to 0x1F80104E.
u32 sio_read(u32 address);
void sio_write(u32 address, u32 value);

// --- Guest time ---
void sio_advance(u32 cycles);
// Returns the cycles until the next step of a transfer. Returns ~0 if there is none, or while the mask hides the interrupt.
u32 sio_cycles_to_irq(u32 mask);
void sio_tick(int cycles); // called with 0 before the guest reads the interrupt status

// --- Savestates. A section that is refused changes nothing. What the player presses isn't in it ---
u32 sio_snapshot_bytes();
void sio_snapshot_write(u8* out);
bool sio_snapshot_validate(const u8* data, u32 size);
bool sio_snapshot_read(const u8* data, u32 size);

// --- Ask this before the guest is ended or replaced, or its state saved ---
// Returns whether the guest is in the middle of a save to a memory card. If the guest were ended there, half a save would stay
// on the card. A savestate from that moment would continue the save whenever it is loaded, and overwrite newer saves on the
// card.
//
// Some games pause for seconds during a save, so a save counts as finished three seconds after the last write. If a game saves
// all the time, the end of a single save is enough. If such a game never pauses, there is no end to wait for, and this returns
// false.
bool sio_guest_is_saving();

// --- For other modules ---
i32 sio_get_seq(); // increases with every exchanged byte
int sio_card_protocol_active();
void sio_card_handoff_on_imask(u32 old_mask, u32 new_mask); // call for every change of the interrupt mask
