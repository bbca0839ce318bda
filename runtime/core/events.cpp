#include "runtime/core/events.h"

#include "platform/environment.h"
#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/gpu/gpu.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstring>

enum : u32 { NEVER = ~0u };

// --- Vertical blank ---

static u32 s_since_vblank;
static u64 s_vblanks;
static void (*s_audio_pump)();
static i32 s_sio_seq;
static u64 s_sio_progress_cycle;

u32 interrupts_get_cycles_since_vblank() { return s_since_vblank; }
void interrupts_set_cycles_since_vblank(u32 cycles) { s_since_vblank = cycles; }
u64 interrupts_vblank_count() { return s_vblanks; }
void interrupts_set_vblank_count(u64 count) { s_vblanks = count; }
void psx_set_midframe_audio_pump(void (*pump)()) { s_audio_pump = pump; }

void interrupts_events_resync() {
    s_sio_seq = sio_get_seq();
    s_sio_progress_cycle = psx_cycle_count;
}

void interrupts_events_init() {
    s_since_vblank = 0;
    s_vblanks = 0;
    interrupts_events_resync();
}

u32 interrupts_cycles_to_vblank() { return s_since_vblank >= g_psx_vblank_cycles ? 0 : g_psx_vblank_cycles - s_since_vblank; }

// The kernel's card and pad exchange breaks when the vertical blank's handler cuts in, so the blank waits for it.
// An exchange that got stuck holds it back for ten frames only.
static u64 cycles_held_back() {
    if (!sio_card_protocol_active()) return 0;
    u64 until = s_sio_progress_cycle + 10ull * g_psx_vblank_cycles;
    return until > g_psx_devices_synced_cycle ? until - g_psx_devices_synced_cycle : 0;
}

void interrupts_advance_cycles(u32 cycles) {
    s_since_vblank += cycles;
    if (i32 seq = sio_get_seq(); seq != s_sio_seq) {
        s_sio_seq = seq;
        s_sio_progress_cycle = g_psx_devices_synced_cycle;
    }
    while (s_since_vblank >= g_psx_vblank_cycles && !cycles_held_back()) {
        s_since_vblank -= g_psx_vblank_cycles;
        s_vblanks++;
        event_ring_record_aux(EVENT_DEQ, EVENT_VBLANK, (u32)psx_cycle_count);
        event_ring_record_aux(EVENT_ENQ, EVENT_VBLANK, (u32)psx_cycle_count + g_psx_vblank_cycles);
        psx_irq_raise(IRQ_VBLANK, 0);
        gpu_vblank_tick();
        psx_guest_cycle_scale_vblank();
        if (s_audio_pump) s_audio_pump();
    }
}

int sio_hold_present_for_card() { return cycles_held_back() != 0; }

u32 interrupts_cycles_to_event() {
    u32 cycles = interrupts_cycles_to_vblank();
    return cycles ? cycles : (u32)std::min<u64>(cycles_held_back(), NEVER);
}

u32 interrupts_cycles_to_vblank_irq(u32 mask) { return mask & 1u << IRQ_VBLANK ? interrupts_cycles_to_vblank() : NEVER; }

// --- Sound interrupt ---
// The chip mixes when someone looks. A guest that waits for its interrupt doesn't look, so the cycle at which it may
// come is an event.

static bool waits_for_spu() {
    static const bool enabled = strcmp(env_text("PSX_SPU_SAMPLE_EVENTS"), "0") != 0;
    return enabled && (spu_ctrl_read() & 0x40);
}

u32 psx_spu_sample_event_cycles_to_next() {
    if (!waits_for_spu()) return NEVER;
    const u64 next = spu_next_irq_cycle(), now = g_psx_devices_synced_cycle;
    return next <= now ? 1 : (u32)std::min<u64>(next - now, NEVER);
}

void psx_spu_sample_event_service(u32) {
    if (waits_for_spu() && g_psx_devices_synced_cycle >= spu_next_irq_cycle()) spu_catch_up();
}

u32 psx_spu_sample_event_cycles_to_irq(u32 mask) {
    return mask & 1u << IRQ_SPU ? psx_spu_sample_event_cycles_to_next() : NEVER;
}
