// Guest time on the runtime's side: one counter, and the devices that follow it.
//
// Guest code only raises the counter (runtime/include/guest_cycles.h). When it passes the next device event,
// or before a device register is touched, every device is advanced to now, in steps that end exactly on each
// event.
#pragma once

#include "runtime/include/guest_cycles.h"

// --- Start-up ---
// Starts time at 0 and reads the PSX_ switches of timing. The devices have their own *_init.
void psx_cycles_reset_for_boot();

// --- Time ---
inline u64 psx_get_cycle_count() { return psx_cycle_count; }
// For a device that holds the processor, and for host code that stands in for guest code.
void psx_advance_cycles(u32 cycles);

// --- Devices ---
void psx_devices_service_to_now();
extern int psx_in_device_service;
extern u64 g_psx_devices_synced_cycle; // the devices' own time; behind psx_cycle_count between services
extern u64 g_psx_next_device_event;    // from this cycle on a device has something to do

// Until then nothing changes in any device but what counts cycles. Who looks at that, or changes a device,
// brings all of them up to now; for others it's enough that no event is missed.
inline void psx_devices_mmio_sync() {
    if (psx_cycle_count != g_psx_devices_synced_cycle) psx_devices_service_to_now();
}
inline void psx_devices_take_events() {
    if (psx_cycle_count >= g_psx_next_device_event) psx_devices_service_to_now();
}
// A device may have something to do sooner than anyone expected.
void psx_devices_changed();
// Devices advance cycle by cycle instead of from event to event: what changes then was foretold wrongly.
void psx_set_single_steps(bool on);
// How far the devices' time is behind the processor's.
u32 psx_devices_lag();

// --- Sampling ---
// Calls back every so many cycles, at the block end where they are over: the guest goes on at pc. `periods`
// tells how many have passed. A null sampler ends it.
using PsxSampler = void (*)(const CPUState* ctx, u32 pc, u32 periods);
void psx_sample_guest(u32 period, PsxSampler sampler);

// --- After others took over ---
// An escape to the run loop dropped all host frames, maybe a device service among them.
void psx_cycles_reset_after_escape();
// A savestate was loaded. Without the processor's own timing fields in it, nothing is in flight.
void psx_cycles_resync_after_restore(CPUState* ctx, bool timing_restored);

// Where the guest goes on after the latest block end that had something to do. For reports.
extern u32 g_debug_block_pc;

// Works out anew from which cycle psx_block_end has something to do.
void psx_update_next_service();
