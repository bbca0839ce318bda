// Debug commands for guest time: timers, vertical blanks, what comes next, and waits that are shortened.
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/debug_server/commands.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/gpu/diagnostics.h"
#include "runtime/hooks/vsync_query.h"
#include "runtime/memory/memory.h"

static void tell_timers(const DebugRequest&, DebugReply& reply) {
    TimersSnapshot timers;
    timers_get_snapshot(&timers);
    reply.array("timers");
    for (u32 i = 0; i < 3; i++) {
        reply.object().number("ch", i).number("counter", timers.counts[i]).hex("mode", timers.modes[i], 4);
        reply.number("target", timers.targets[i]).number("irq_line", timers.toggles[i]);
        reply.number("frac", timers.remainders[i]).number("fired", i64(timers_fired(i))).close();
    }
}

static void tell_next_event(const DebugRequest&, DebugReply& reply) {
    const u64 now = psx_get_cycle_count(), next = g_psx_next_device_event;
    reply.hex("i_stat", i_stat).hex("i_mask", i_mask);
    reply.number("cycles_to_next_event", next > now ? i64(next - now) : 0);
    reply.number("timers", timers_cycles_to_irq(i_mask)).number("cdrom", cdrom_cycles_to_irq(i_mask));
    reply.number("dma", dma_cycles_to_irq(i_mask)).number("sio", sio_cycles_to_irq(i_mask));
}

static void tell_vblanks(const DebugRequest&, DebugReply& reply) {
    const GpuDrawOffsets& offsets = g_gpu_last_draw_offsets;
    reply.number("cycle_paced_raise", i64(interrupts_vblank_count()));
    reply.number("delivered", i64(psx_interrupt_stats().deliveries[IRQ_VBLANK]));
    reply.number("pollhack_raise", i64(g_pollhack_vblank_count));
    reply.number("doff_min", offsets.min).number("doff_max", offsets.max).number("doff_cnt", offsets.count);
    reply.text("video_standard", psx_video_timing_is_pal() ? "PAL" : "NTSC");
    reply.number("vblank_cycles", g_psx_vblank_cycles).number("hblank_cycles", g_psx_hblank_cycles);
    reply.number("lines_per_frame", g_psx_lines_per_frame);
    reply.number("video_standard_changes", psx_video_timing_generation());
}

// --- Waits ---

static void idle_skip(const DebugRequest& request, DebugReply& reply) {
    const int enable = request.number("enable", -1);
    if (enable == 0 || enable == 1) psx_idle_skip_enable(enable);
    const IdleSkipStats& stats = psx_idle_skip_stats();
    reply.number("enabled", g_idle_skip_enabled).number("skips", i64(stats.skips));
    reply.number("cycles_skipped", i64(stats.cycles)).hex("last_pc", stats.last_pc);
    reply.number("last_quantum", stats.last_period);
}

static void vsync_query(const DebugRequest& request, DebugReply& reply) {
    const struct {
        const char* key;
        void (*set)(i32);
    } switches[] = {{"enable", psx_vsync_query_hle_set_enabled},
                    {"horizon", psx_vsync_query_hle_set_horizon_enabled},
                    {"extra", psx_vsync_query_hle_set_extra_horizon_enabled}};
    for (const auto& s : switches)
        if (const int on = request.number(s.key, -1); on == 0 || on == 1) s.set(on);
    char text[1024];
    psx_vsync_query_hle_stats_json(text, sizeof text);
    reply.members(text);
}

static const DebugCommand s_commands[] = {{"timers_state", tell_timers},
                                          {"cycles_to_next_event", tell_next_event},
                                          {"vblank_rate", tell_vblanks},
                                          {"idle_skip", idle_skip},
                                          {"vsync_query_hle", vsync_query}};
const DebugFamily TIME_COMMANDS = s_commands;
