// The vertical blank as the picture chip sees it, and the point where the host's frame hangs in the guest's.
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/diagnostics/stack_profile.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/timeline.h"
#include "runtime/mods/mod_runtime.h"

static void (*s_vblank_callback)();

void gpu_set_vblank_callback(void (*callback)()) { s_vblank_callback = callback; }

void gpu_vblank_tick() {
    GpuState& g = g_gpu;
    g.lcf ^= 1;
    gpu_timeline_note(GPU_TIMELINE_VBLANK, i32(g.lcf), 0);
    if (g.vertical_interlace) g.interlace_field = ~g.lcf & 1;

    g.d24_present_skip = g.d24_present_hold > 0;
    if (g.d24_present_hold > 0) g.d24_present_hold--;
    g.gpustat_poll_count = 0;
    if (g.draw_offsets.count) g_gpu_last_draw_offsets = g.draw_offsets;
    g.draw_offsets = {};
    ws_vblank();
    stack_profile_frame(u32(interrupts_vblank_count()));

    psx_irq_raise(IRQ_VBLANK, 0);
    PSXTovelV4::mod_runtime_on_vblank();
    if (s_vblank_callback) s_vblank_callback();
}
