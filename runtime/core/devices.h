// Functions for all devices around the processor at once. Each device is a row in runtime/board/devices.cpp.
#pragma once

#include "common/types.h"

void devices_power_on();

// --- Guest time ---
void devices_advance(u32 cycles);
u32 devices_cycles_to_event();       // cycles until a device must be advanced; all ones if nothing is scheduled
u32 devices_cycles_to_irq(u32 mask); // cycles until an interrupt that the mask lets through

// --- Registers ---

struct RegisterAccess {
    u32 (*read)(u32 address);
    void (*write)(u32 address, u32 value);
};

// Describes when a register's value changes without a write. "Every cycle" is always correct but slow, because all devices are
// brought up to date before each read.
struct RegisterChange {
    bool (*every_cycle)() = [] { return true; }; // whether the value currently changes every cycle; null means never
    // Otherwise, the value only changes at device events, and not by reads. A loop that polls such a register is just waiting.
    bool at_events = false;
};

struct alignas(64) RegisterPort {
    RegisterAccess widths[3]; // for bytes, half-words and words
    RegisterChange change;
    bool draws; // set if writes only draw: they take no guest time, and change no device's next event
};

struct RegisterMap {
    enum : u32 { BASE = 0x1F801000, BYTES = 0x3000 };
    RegisterPort ports[32];
    u8 port_at[BYTES];
    const RegisterPort& operator[](u32 address) const { return ports[port_at[address - BASE]]; }
};
extern const RegisterMap g_register_map;
