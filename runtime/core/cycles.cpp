#include "runtime/core/cycles.h"

#include "platform/environment.h"
#include "runtime/core/cycle_windows.h"
#include "runtime/core/devices.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/latency.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/precise_slice.h"
#include "runtime/memory/memory.h"

#include <algorithm>

u64 psx_cycle_count;
u64 psx_next_service_cycle;
int psx_in_device_service;
u64 g_psx_devices_synced_cycle;
u64 g_psx_next_device_event;
u32 g_debug_block_pc;

static bool s_single_steps;

static PsxSampler s_sampler;
static u32 s_sample_period;
static u64 s_next_sample = ~0ull; // all ones while there is no sampler

static void find_next_event() {
    enum : u32 { LONGEST_STEP = 65536 };
    const u32 next = std::clamp<u32>(devices_cycles_to_event(), 1, LONGEST_STEP);
    g_psx_next_device_event = g_psx_devices_synced_cycle + (s_single_steps ? 1 : next);
}

// --- Service ---

// Advances the devices, with the counter set to their time. Returns the cycles that they charged the processor.
static u64 advance_devices(u32 cycles) {
    g_psx_devices_synced_cycle += cycles;
    psx_cycle_count = g_psx_devices_synced_cycle;
    devices_advance(cycles);
    return psx_cycle_count - g_psx_devices_synced_cycle;
}

void psx_devices_service_to_now() {
    if (g_psx_guest_time_frozen) return psx_cycle_window_step();
    if (psx_in_device_service) return;
    psx_in_device_service = 1;
    u64 now = psx_cycle_count, charged = 0;
    if (!g_psx_next_device_event) find_next_event();
    while (g_psx_next_device_event <= now) {
        // Brings all devices to the cycle before the event first, and then to the event together.
        u32 before = (u32)(g_psx_next_device_event - g_psx_devices_synced_cycle) - 1;
        if (before) charged += advance_devices(before);
        charged += advance_devices(1);
        find_next_event();
    }
    if (g_psx_devices_synced_cycle < now) charged += advance_devices((u32)(now - g_psx_devices_synced_cycle));
    psx_cycle_count = now + charged;
    psx_in_device_service = 0;
    psx_idle_look();
    psx_update_next_service();
}

void psx_update_next_service() {
    psx_next_service_cycle = std::min({g_psx_next_device_event, interrupts_next_check(), s_next_sample});
    if (g_psx_precise_slice) psx_next_service_cycle = psx_slice_begins(psx_next_service_cycle);
}

void psx_devices_changed() { g_psx_next_device_event = psx_next_service_cycle = 0; }
void psx_set_single_steps(bool on) {
    s_single_steps = on;
    psx_devices_changed();
}
u32 psx_devices_lag() { return g_psx_guest_time_frozen ? 0 : (u32)(psx_cycle_count - g_psx_devices_synced_cycle); }

void psx_advance_cycles(u32 cycles) {
    psx_cycle_count += cycles;
    if (psx_cycle_count >= g_psx_next_device_event) psx_devices_service_to_now();
}

// --- Sampling ---

void psx_sample_guest(u32 period, PsxSampler sampler) {
    s_sample_period = std::max(period, 1u);
    s_sampler = sampler;
    s_next_sample = sampler ? psx_cycle_count + s_sample_period : ~0ull;
    psx_update_next_service();
}

static void sample(const CPUState* ctx, u32 pc) {
    u32 periods = (u32)((psx_cycle_count - s_next_sample) / s_sample_period) + 1;
    s_next_sample += (u64)periods * s_sample_period;
    s_sampler(ctx, pc, periods);
}

// --- Block ends ---

void psx_block_end_slow(CPUState* ctx, u32 next) {
    g_debug_block_pc = next;
    if (g_psx_guest_time_frozen) return psx_cycle_window_step();
    if (psx_cycle_count >= s_next_sample) sample(ctx, next);
    if (psx_cycle_count >= g_psx_next_device_event) psx_devices_service_to_now();
    psx_check_interrupts_at(ctx, next);
}

// --- Reset ---

void psx_cycles_reset_for_boot() {
    psx_cycle_count = g_psx_devices_synced_cycle = 0;
    psx_in_device_service = 0;
    s_single_steps = env_is_1("PSX_EVENT_STEP_CONSERVATIVE");
    psx_latency_init();
    psx_precise_slice_init_from_env();
    psx_idle_skip_init();
    psx_devices_changed();
}

void psx_cycles_reset_after_escape() {
    psx_in_device_service = 0;
    g_interpreter_stays_until = 0; // if guest time has gone back, this deadline would be far too late
    psx_cycle_freeze_end(nullptr); // the code that opened a window is gone
}

void psx_cycles_resync_after_restore(CPUState* ctx, bool timing_restored) {
    g_psx_devices_synced_cycle = psx_cycle_count;
    if (s_sampler) psx_sample_guest(s_sample_period, s_sampler);
    psx_cycles_reset_after_escape();
    if (!ctx || timing_restored) return;
    std::fill_n(ctx->load_ready, 33, 0);
    ctx->load_cur = 0;
    ctx->load_last = ctx->load_pending = NO_LOAD;
    ctx->load_latency = 0;
    ctx->muldiv_ready_cycle = ctx->gte_ready_cycle = psx_cycle_count;
}
