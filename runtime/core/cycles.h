// Guest time on the runtime's side: one counter, and the devices that follow it.
//
// Guest code only raises the counter (runtime/include/guest_cycles.h). When the counter passes the next device event, or before
// a device register is accessed, all devices are advanced to the current time, in steps that end exactly on each event.
#pragma once

#include "runtime/include/guest_cycles.h"

// --- Start-up ---
// Sets the time to 0, and reads the PSX_ variables for timing. The devices have their own *_init.
void psx_cycles_reset_for_boot();

// --- Time ---
inline u64 psx_get_cycle_count() { return psx_cycle_count; }
// Lets guest time pass. Used by devices that stall the processor, and by host code that replaces guest code.
void psx_advance_cycles(u32 cycles);

// --- Devices ---
void psx_devices_service_to_now();
extern int psx_in_device_service;
extern u64 g_psx_devices_synced_cycle; // the devices' own time, which is behind psx_cycle_count between services
extern u64 g_psx_next_device_event;    // the first cycle at which a device has something to do

// Before the next device event, nothing in any device changes except cycle counts. Call psx_devices_mmio_sync before reading
// such a count or changing a device. Elsewhere psx_devices_take_events is enough: it only makes sure that no event is missed.
inline void psx_devices_mmio_sync() {
    if (psx_cycle_count != g_psx_devices_synced_cycle) psx_devices_service_to_now();
}
inline void psx_devices_take_events() {
    if (psx_cycle_count >= g_psx_next_device_event) psx_devices_service_to_now();
}
// Call this when a device may have something to do earlier than it announced.
void psx_devices_changed();
// Makes devices advance cycle by cycle instead of from event to event. Used to find devices that announce events wrongly.
void psx_set_single_steps(bool on);
// Returns how many cycles the devices' time is behind the processor's.
u32 psx_devices_lag();

// --- Sampling ---
// Calls `sampler` every `period` cycles, at the next block end. It gets the address at which the guest continues, and the
// number of periods since the last call. A null `sampler` ends sampling.
using PsxSampler = void (*)(const CPUState* ctx, u32 pc, u32 periods);
void psx_sample_guest(u32 period, PsxSampler sampler);

// --- After an escape or a savestate ---
// Call this after an escape to the run loop. The escape has dropped all host frames, perhaps a device service among them.
void psx_cycles_reset_after_escape();
// Call this after loading a savestate. If `timing_restored` is false, the state had no timing fields for the processor, which
// is then assumed to have no load or computation in progress.
void psx_cycles_resync_after_restore(CPUState* ctx, bool timing_restored);

// For reports: where the guest continued after the latest block end that had something to do.
extern u32 g_debug_block_pc;

// Recomputes the cycle at which psx_block_end next has something to do.
void psx_update_next_service();
