// The devices around the processor, all at once. Each is a row in runtime/board/devices.cpp.
#pragma once

#include "common/types.h"

void devices_power_on();

// --- Guest time ---
void devices_advance(u32 cycles);
u32 devices_cycles_to_event();       // until one must be advanced; all ones when nothing is scheduled
u32 devices_cycles_to_irq(u32 mask); // until an interrupt that the mask lets through

// --- Registers ---

struct RegisterAccess {
    u32 (*read)(u32 address);
    void (*write)(u32 address, u32 value);
};

// When a register's value changes without a write. "Every cycle" is always correct but slow, because all devices are brought up
// to date before each read.
struct RegisterChange {
    bool (*every_cycle)() = [] { return true; }; // whether it does at the moment; null: never
    bool at_events = false; // otherwise it changes only at device events, not by reads: a loop that polls it is just waiting
};

struct alignas(64) RegisterPort {
    RegisterAccess widths[3]; // of bytes, half-words and words
    RegisterChange change;
    bool draws; // writes take no guest time, and change no device's next event
};

struct RegisterMap {
    enum : u32 { BASE = 0x1F801000, BYTES = 0x3000 };
    RegisterPort ports[32];
    u8 port_at[BYTES];
    const RegisterPort& operator[](u32 address) const { return ports[port_at[address - BASE]]; }
};
extern const RegisterMap g_register_map;
