// The GPU's vertical blank, which also runs the host's frame.
#include "runtime/board/vblank.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/diagnostics/stack_profile.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/timeline.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/netplay/netplay.h"

#include <algorithm>
#include <utility>

u64 g_frame_count;

static void (*s_vblank_callback)();

void gpu_set_vblank_callback(void (*callback)()) { s_vblank_callback = callback; }

void gpu_vblank_tick() {
    GpuState& g = g_gpu;
    g.lcf ^= 1;
    gpu_timeline_note(GPU_TIMELINE_VBLANK, i32(g.lcf), 0);
    if (g.vertical_interlace) g.interlace_field = ~g.lcf & 1;

    g.d24_present_skip = g.d24_present_hold > 0;
    if (g.d24_present_hold < 0)
        g.d24_present_hold++;
    else if (g.d24_present_hold > 0 && --g.d24_present_hold == 0)
        g.d24_present_hold = D24_CHANGED_RECENTLY;
    g.gpustat_poll_count = g.frame_pixels = 0;
    if (g.draw_offsets.count) g_gpu_last_draw_offsets = g.draw_offsets;
    g.draw_offsets = {};
    ws_vblank();
    stack_profile_frame(u32(interrupts_vblank_count()));

    PSXTovelV4::mod_runtime_on_vblank();
    if (!s_vblank_callback) return;
    if (!psx_netplay_active()) return s_vblank_callback();
    gpu_vblank_arm_deferred_present();
    psx_poll_soon();
}

// --- Pending frames ---
// During its frame a netplay session may save or replace the machine's state. That isn't possible in the middle of a block,
// where the vertical blank occurs.

static int s_present_pending;
static bool s_flushing_present;

int gpu_vblank_arm_deferred_present() { return std::exchange(s_present_pending, std::max(s_present_pending, 1)); }

void gpu_vblank_clear_deferred_present() {
    s_present_pending = 0;
    s_flushing_present = false;
}

int gpu_vblank_flush_present() {
    if (s_flushing_present || s_present_pending <= 0) return 0;
    if (psx_get_in_exception() || sio_hold_present_for_card()) return s_present_pending;
    s_flushing_present = true;
    while (s_vblank_callback && s_present_pending > 0) {
        s_present_pending--;
        s_vblank_callback();
    }
    gpu_vblank_clear_deferred_present();
    return 0;
}
