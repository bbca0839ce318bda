#include "runtime/devices/sio/sio.h"

// Nothing is connected yet: the port is always ready and nobody answers.
void sio_init() {}
u32 sio_read(u32 address) { return (address & 0xF) == 4 ? 5 : 0xFF; }
void sio_write(u32, u32) {}
void sio_tick(int) {}
void sio_advance(u32) {}
u32 sio_cycles_to_irq(u32) { return ~0u; }
i32 sio_get_seq() { return 0; }
int sio_card_protocol_active() { return 0; }
void sio_card_handoff_on_imask(u32, u32) {}
