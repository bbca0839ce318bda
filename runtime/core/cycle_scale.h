// A guest processor that is faster than the console's: at scale S its instructions take 1/S of their cycles, while
// every device keeps its time.
#pragma once

#include "runtime/include/guest_cycles.h"

// Reads PSX_GUEST_CYCLE_SCALE. The processor has to be known because what it waits for is as fast as itself.
void psx_guest_cycle_scale_init(CPUState* cpu);
void psx_guest_cycle_scale_set(u32 scale); // 1 to 64; others are brought into that range
u32 psx_guest_cycle_scale();               // in force now: 1 while a gate is closed
u32 psx_guest_cycle_scale_config();

// --- Many instructions at once ---
// Who runs them counts plain cycles meanwhile, on the counter as it stands at the beginning, and has the sum converted
// at the end. Nothing that looks at the counter may run in between.
enum : u32 { CONSOLE_SPEED = 0x10000 };
extern u64 g_psx_stretch_start;
u64 psx_plain_cycle_slow(u64 cycle);
u64 psx_real_cycle_slow(u64 plain);

// At which plain cycle the counter comes to `cycle`, and where it stands then.
inline u64 psx_plain_cycle(u64 cycle) { return g_psx_gcs_recip_q16 == CONSOLE_SPEED ? cycle : psx_plain_cycle_slow(cycle); }
inline u64 psx_real_cycle(u64 plain) { return g_psx_gcs_recip_q16 == CONSOLE_SPEED ? plain : psx_real_cycle_slow(plain); }
// Returns the plain cycle from which a block end has something to do.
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
u32 psx_cycle_fraction(); // what has been charged beyond the counter
void psx_charge_fractions(u64 fractions);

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
