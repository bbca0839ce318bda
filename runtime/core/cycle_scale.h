// A guest processor that is faster than the console's: at scale S its instructions take 1/S of their cycles, while
// every device keeps its time.
#pragma once

#include "common/types.h"

void psx_guest_cycle_scale_set(u32 scale); // 1 to 64; others are brought into that range
u32 psx_guest_cycle_scale();               // in force now: 1 while a gate is closed
u32 psx_guest_cycle_scale_config();
u32 psx_scaled_cycles(u32 cycles); // what to add to the counter; remembers the fraction

// --- Gates: the scale holds only while all are open ---
// A mod's gate counts only when the title wants one.
void psx_guest_cycle_scale_set_gated(int gated);
void psx_guest_cycle_scale_gate_open(int open);
// Words of main RAM that must hold these values, looked at once a frame. 0 when the condition can't be taken: eight
// are the most, and address and size (1, 2, 4) must fit each other.
int psx_guest_cycle_scale_ram_gate_add(u32 address, u32 size, u32 mask, u32 value);
void psx_guest_cycle_scale_ram_gate_clear();
void psx_guest_cycle_scale_vblank();

// --- Savestates ---
struct CycleScaleSnapshot {
    u32 fraction;
    u32 mod_gate_open;
    u32 ram_gate_open;
};
CycleScaleSnapshot psx_guest_cycle_scale_snapshot();
void psx_guest_cycle_scale_restore(const CycleScaleSnapshot& in);
