// Charges the time of loads, multiplications, divisions and geometry commands. The functions for guest code are in
// runtime/include/guest_cycles.h.
#pragma once

#include "runtime/include/console.h"
#include "runtime/include/guest_cycles.h"

void psx_latency_init(); // reads PSX_LOAD_DELAY, PSX_MMIO_WAIT and PSX_POLL_PROOF

// The number of cycles that memory outside main RAM takes to answer a load of 1, 2 or 4 bytes. The scratchpad takes none, and
// doesn't need the bus either.
extern u8 g_psx_register_latency[0x400][3]; // for each word from 0x1F801000 on
inline u32 psx_load_latency(u32 address, u32 size) {
    u32 offset = physical_address(address) - 0x1F801000;
    return offset < 0x1000 ? g_psx_register_latency[offset / 4][size / 2] : 2;
}

// Charges a load of `size` bytes into a general register, including the instruction's own step.
void psx_charge_load(CPUState* ctx, u32 address, u32 rt, u32 size);
// Charges a load into the geometry engine, without the instruction's own step.
void psx_charge_lwc2(CPUState* ctx, u32 address);

u32 psx_gte_cmd_latency(u32 command);
// Starts a geometry command, after waiting for the previous one.
void psx_gte_set(CPUState* ctx, u32 latency);
