// Makes the guest's processor faster than the console's. At scale S, its instructions take 1/S of their cycles, while every
// device keeps its speed.
#pragma once

#include "runtime/include/guest_cycles.h"

// Reads PSX_GUEST_CYCLE_SCALE. Keeps `cpu`, because the latencies of its multiplier, divider and geometry engine scale, too.
void psx_guest_cycle_scale_init(CPUState* cpu);
void psx_guest_cycle_scale_set(u32 scale); // clamped to 1 to 64
u32 psx_guest_cycle_scale();               // the scale in effect, which is 1 while a gate is closed
u32 psx_guest_cycle_scale_config();

// --- Many instructions at once ---
// Code that runs many instructions adds plain (unscaled) cycles to the counter's initial value, and converts the sum at the
// end. Nothing that reads the counter may run in between.
enum : u32 { CONSOLE_SPEED = 0x10000 };
extern u64 g_psx_stretch_start;
u64 psx_plain_cycle_slow(u64 cycle);
u64 psx_real_cycle_slow(u64 plain);

// Convert the counter's value to plain cycles, and back.
inline u64 psx_plain_cycle(u64 cycle) { return g_psx_gcs_recip_q16 == CONSOLE_SPEED ? cycle : psx_plain_cycle_slow(cycle); }
inline u64 psx_real_cycle(u64 plain) { return g_psx_gcs_recip_q16 == CONSOLE_SPEED ? plain : psx_real_cycle_slow(plain); }
// Begins a stretch of instructions, which psx_stretch_end charges. Returns the plain cycle at which a block end next has
// something to do.
inline u64 psx_stretch_begin() {
    g_psx_stretch_start = psx_cycle_count;
    return psx_plain_cycle(psx_next_service_cycle);
}
inline void psx_stretch_end(u64 plain) {
    psx_cycle_count = plain;
    if (g_psx_gcs_recip_q16 == CONSOLE_SPEED) return;
    psx_cycle_count = g_psx_stretch_start;
    psx_cyc_charge_scaled((u32)(plain - g_psx_stretch_start));
}

// --- Time in 1/65536 cycles ---
u32 psx_cycle_fraction(); // time that was charged, but isn't on the counter yet
void psx_charge_fractions(u64 fractions);

// --- Gates: the scale holds only while all are open ---
// The title decides whether there is a gate for a mod; the mod opens and closes it.
void psx_guest_cycle_scale_set_gated(int gated);
void psx_guest_cycle_scale_gate_open(int open);
// Adds a condition on main RAM, which is checked once per frame: the value at `address`, masked with `mask`, must be `value`.
// Returns 0 if there are eight conditions already, or if the address isn't aligned to the size (1, 2 or 4).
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
