#include "runtime/frame/load_probe.h"

#include "common/types.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/traps.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/cdrom/cdrom_debug.h"
#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/gpu.h"
#include "runtime/hooks/vsync_query.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/memory.h"
#include "runtime/present/video_telemetry.h"
#include "runtime/render/features.h"

#include <algorithm>
#include <cstdio>

namespace {

constexpr int FRAMES = 300, FIRST_FRAMES = 32, LATER_INTERVAL = 15;

// Counters that never decrease. The log shows how much they grew during the last frame.
struct Counters {
    u64 words, presents, vblanks, vblanks_delivered, vblanks_acknowledged, stores, cycles, checks, idle_skips, idle_cycles,
        host_ns, interpreted_blocks, interpreted_instructions, query_skips, query_cycles;
};

Counters read_counters() {
    VideoTelemetrySnapshot video;
    psx_video_telemetry_snapshot(&video);
    const InterruptStats& irq = psx_interrupt_stats();
    const IdleSkipStats& idle = psx_idle_skip_stats();
    const VsyncQuerySkips query = psx_vsync_query_hle_skips();
    return {g_gpu_counts.words,
            video.presents,
            interrupts_vblank_count(),
            irq.deliveries[IRQ_VBLANK],
            g_vblank_ack_count,
            g_guest_store_count,
            psx_cycle_count,
            irq.checks,
            idle.skips,
            idle.cycles,
            monotonic_ns(),
            g_dirty_ram_blocks_run,
            g_dirty_ram_insns_run,
            query.count,
            query.cycles};
}

// Counts how often the guest was at each address, for the first eight addresses.
struct Places {
    struct Place {
        u32 address, count;
    } places[8];
    int used;

    void count(u32 address) {
        if (!address) return;
        for (int i = 0; i < used; i++)
            if (places[i].address == address) {
                places[i].count++;
                return;
            }
        if (used < 8) places[used++] = {address, 1};
    }
    void print(const char* kind, const char* when) const {
        if (!used) return;
        fprintf(stderr, "post_load_probe %s (%s):", kind, when);
        for (int i = 0; i < used; i++) fprintf(stderr, " 0x%08X×%u", places[i].address, places[i].count);
        fprintf(stderr, "\n");
    }
};

struct {
    int left, frame;
    Counters last;
    u64 words_total, presents_total, skipped_total;
    int stalled_frames; // number of successive frames without any drawing command
    Places functions, live;
} s_probe;

u32 peek(u32 address) {
    u32 word = 0;
    psx_peek_word(address, &word);
    return word;
}

void print_line(bool hurried, bool reached, const Counters& now, const PresentCounts& shown) {
    const Counters& last = s_probe.last;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    const GpuWindow* window = gr_features().window;
    const bool changed = window && window->is_changed && window->is_changed(d.x, d.y, d.width, d.height);
    const CdromDebugState cd = cdrom_debug_snapshot();
    const CPUState* cpu = debug_cpu_ptr;
    const u32 gp = cpu->gpr[28], sr = cpu->cop0[COP0_SR];
    // The first word of the process block points to the control block of the running thread.
    constexpr u32 PROCESS_BLOCK = 0x108;
    const auto since = [&](u64 Counters::*counter) { return (unsigned long long)(now.*counter - last.*counter); };
    fprintf(stderr,
            "post_load_probe #%d: live=0x%08X ra=0x%08X func=0x%08X store=0x%08X idle=0x%08X disp=%d turbo=%d "
            "reached=%d swap=%llu skip=%llu force=%d rect_dirty=%d fb=%dx%d@(%d,%d) dis=%d d24=%d gp0=%llu ",
            s_probe.frame, g_debug_block_pc, cpu->gpr[31], g_guest_place.function, g_debug_last_store_pc,
            psx_idle_skip_stats().last_pc, g_psx_dispatch_depth, hurried, reached, since(&Counters::presents),
            (unsigned long long)shown.skipped, shown.forced, changed, d.width, d.height, d.x, d.y, d.disabled, d.is_24bit,
            since(&Counters::words));
    fprintf(stderr, "cd(pend=%d cmd=0x%02X dly=%d read=%d rdly=%d xa=%d wait=%d boost=%d) ", cd.pending, cd.pending_command,
            cd.pending_delay, cd.reading, cd.read_delay, cdrom_xa_stream_active(), cdrom_savestate_cd_wait_active(),
            cdrom_savestate_boost_vblanks_remaining());
    fprintf(stderr,
            "exc=%d istat=0x%X imask=0x%X vb(r=%llu d=%llu a=%llu) tcb=0x%08X gp9f8=%d gpA48=%d "
            "dirty_blks=%llu dins=%llu stores=%llu sr=0x%08X iec=%d im2=%d cause=0x%08X cyc=%llu host_ms=%.2f chk=%llu "
            "idle_skip(n=%llu cyc=%llu) hz(n=%llu cyc=%llu)\n",
            psx_get_in_exception(), i_stat, i_mask, since(&Counters::vblanks), since(&Counters::vblanks_delivered),
            since(&Counters::vblanks_acknowledged), peek(peek(PROCESS_BLOCK)), int(peek(gp + 0x9F8)), int(peek(gp + 0xA48)),
            since(&Counters::interpreted_blocks), since(&Counters::interpreted_instructions), since(&Counters::stores), sr,
            int(sr & 1), int(sr >> 10 & 1), cpu->cop0[COP0_CAUSE], since(&Counters::cycles),
            double(since(&Counters::host_ns)) / 1e6, since(&Counters::checks), since(&Counters::idle_skips),
            since(&Counters::idle_cycles), since(&Counters::query_skips), since(&Counters::query_cycles));
}

void end_stall() {
    fprintf(stderr, "post_load_probe STALL_END at #%d after %d vblanks (func=0x%08X live=0x%08X ra=0x%08X disp=%d)\n",
            s_probe.frame, s_probe.stalled_frames, g_guest_place.function, g_debug_block_pc, debug_cpu_ptr->gpr[31],
            g_psx_dispatch_depth);
    s_probe.functions.print("stall_pcs", "end");
    s_probe.live.print("live_pcs", "end");
    s_probe.stalled_frames = 0;
    s_probe.functions = s_probe.live = {};
}

void end_probe() {
    if (s_probe.stalled_frames) {
        s_probe.functions.print("stall_pcs", "done-still-stalled");
        s_probe.live.print("live_pcs", "done-still-stalled");
    }
    fprintf(stderr, "post_load_probe DONE: n=%d swap_tot=%llu skip_tot=%llu gp0_tot=%llu\n", s_probe.frame,
            (unsigned long long)s_probe.presents_total, (unsigned long long)s_probe.skipped_total,
            (unsigned long long)s_probe.words_total);
}

} // namespace

void post_load_probe_arm() {
    static const bool enabled = env_is_1("PSX_POST_LOAD_PROBE");
    if (!enabled || !debug_cpu_ptr) return;
    s_probe = {};
    s_probe.left = FRAMES;
    s_probe.last = read_counters();
    fprintf(stderr, "savestate: post_load_probe armed (%d vblanks; PSX_POST_LOAD_PROBE=1; live_pc/ci/adv diag on)\n", FRAMES);
}

void post_load_probe_on_vblank(bool hurried, bool reached) {
    if (s_probe.left <= 0) return;
    s_probe.left--;
    s_probe.frame++;
    const Counters now = read_counters();
    const bool stalled = now.words == s_probe.last.words;
    s_probe.words_total += now.words - s_probe.last.words;
    s_probe.presents_total += now.presents - s_probe.last.presents;
    const GpuWindow* window = gr_features().window;
    const PresentCounts shown = window && window->take_counts ? window->take_counts() : PresentCounts{};
    s_probe.skipped_total += shown.skipped;
    if (stalled) {
        s_probe.stalled_frames++;
        s_probe.functions.count(g_guest_place.function);
        s_probe.live.count(g_debug_block_pc);
    }
    if (!stalled && s_probe.stalled_frames)
        end_stall();
    else if (stalled || s_probe.frame <= FIRST_FRAMES || s_probe.frame % LATER_INTERVAL == 0 || !s_probe.left)
        print_line(hurried, reached, now, shown);
    s_probe.last = now;
    if (!s_probe.left) end_probe();
}
