#include "runtime/board/vblank.h"

#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/gpu/gpu.h"

#include <algorithm>

enum : u32 { NEVER = ~0u };

static void (*s_audio_pump)();
static i32 s_sio_seq;
static u64 s_sio_progress_cycle;

void psx_set_midframe_audio_pump(void (*pump)()) { s_audio_pump = pump; }

void vblank_resync() {
    s_sio_seq = sio_get_seq();
    s_sio_progress_cycle = psx_cycle_count;
}

void vblank_init() {
    interrupts_set_cycles_since_vblank(0);
    interrupts_set_vblank_count(0);
    vblank_resync();
}

// Returns for how many cycles the vertical blank still has to wait. Its handler would break the kernel's exchange with a memory
// card or a pad, so the blank waits for the end of the exchange. If the exchange is stuck, the blank only waits for ten frames.
static u64 cycles_held_back() {
    if (!sio_card_protocol_active()) return 0;
    u64 until = s_sio_progress_cycle + 10ull * g_psx_vblank_cycles;
    return until > g_psx_devices_synced_cycle ? until - g_psx_devices_synced_cycle : 0;
}

void interrupts_advance_cycles(u32 cycles) {
    interrupts_set_cycles_since_vblank(interrupts_get_cycles_since_vblank() + cycles);
    if (i32 seq = sio_get_seq(); seq != s_sio_seq) {
        s_sio_seq = seq;
        s_sio_progress_cycle = g_psx_devices_synced_cycle;
    }
    while (!interrupts_cycles_to_vblank() && !cycles_held_back()) {
        interrupts_set_cycles_since_vblank(interrupts_get_cycles_since_vblank() - g_psx_vblank_cycles);
        interrupts_set_vblank_count(interrupts_vblank_count() + 1);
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
