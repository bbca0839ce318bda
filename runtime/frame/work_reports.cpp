#include "runtime/frame/work_reports.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/audio/audio.h"
#include "runtime/diagnostics/audio_trace.h"
#include "runtime/gpu/gpu.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/overlay/capture.h"
#include "runtime/overlay/evidence.h"
#include "runtime/overlay/overlay.h"
#include "runtime/render/features.h"
#include "runtime/render/render_thread.h"
#include "runtime/resolution/resolution.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

using Count = unsigned long long; // for printf

static u64 s_work_ns[WORK_KINDS];
void note_work(WorkKind kind, u64 ns) { s_work_ns[kind] += ns; }

static double ms(u64 ns) { return double(ns) / 1e6; }
static double seconds(u64 ns) { return double(ns) / 1e9; }

// --- Speed and load ---

namespace {

// Counters for the report on speed and load. They never decrease.
struct Load {
    u64 at, frames, waited, thread_busy, generated, real;
};

Load read_load() {
    Load now = {monotonic_ns(), g_frame_count, s_work_ns[WORK_WAIT], 0, 0, 0};
    RtStats thread;
    rt_get_stats(&thread);
    now.waited += thread.backpressure_ns + thread.ring_full_ns + thread.acquire_ns;
    now.thread_busy = thread.render_busy_ns;
    if (const GpuFrameGeneration* generation = gr_features().frame_generation) generation->counts(&now.generated, &now.real);
    return now;
}

} // namespace

static int load_interval_ms() {
    const int interval = env_number("PSX_FRAME_REPORT_MS", 0, 0);
    if (interval) log_info("frame report every %d ms", interval);
    return interval;
}

static void report_load() {
    static const int s_interval_ms = load_interval_ms();
    static Load s_first, s_last;
    if (!s_interval_ms) return;
    if (!s_first.at) s_first = s_last = read_load();
    if (monotonic_ns() - s_last.at < u64(s_interval_ms) * 1000000) return;
    const Load now = read_load();
    const double passed = seconds(now.at - s_last.at);
    const auto rate = [&](u64 Load::*count) { return double(now.*count - s_last.*count) / passed; };
    int on, level, floor, ceiling;
    psx_dynres_summary(&on, &level, &floor, &ceiling);
    log_info("frames=%llu elapsed_ms=%llu fps=%.1f avg_fps=%.1f emu_busy=%.1f%% render_busy=%.1f%% dynres=%d load=%.2f "
             "gen_fps=%.1f real_fps=%.1f",
             Count(now.frames), Count(ms(now.at - s_first.at)), rate(&Load::frames),
             double(now.frames - s_first.frames) / seconds(now.at - s_first.at), 100 - rate(&Load::waited) / 1e7,
             rate(&Load::thread_busy) / 1e7, level, psx_dynres_load(), rate(&Load::generated), rate(&Load::real));
    s_last = now;
}

// --- Where the time goes ---

namespace {

// Counters for the report on where the time goes. They never decrease, except for audio_fill_ms and audio_correction.
struct Work {
    u64 at, frames, ns[WORK_KINDS];
    u64 instructions, blocks; // number of instructions and blocks that the interpreter has run
    OverlayCounters native;
    u64 unknown; // number of blocks that had no translation
    OverlayCaptureCounts captures;
    u64 spu_frames, underruns, overflows;
    double audio_fill_ms, audio_correction;
    GlUploadCosts uploads;
};

Work read_work() {
    Work now = {};
    now.at = monotonic_ns();
    now.frames = g_frame_count;
    std::copy_n(s_work_ns, int(WORK_KINDS), now.ns);
    now.instructions = g_dirty_ram_insns_run;
    now.blocks = g_dirty_ram_blocks_run;
    now.native = overlay_loader_get_counters();
    now.unknown = code_evidence_learned();
    now.captures = overlay_capture_counts();
    now.spu_frames = audio_trace_tap_total(AUDIO_TAP_SPU);
    double target_ms;
    i32 queued, rate;
    psx_audio_out_stats(&now.audio_fill_ms, &target_ms, &now.underruns, &now.overflows, &now.audio_correction, &queued, &rate);
    if (gr_features().upload_costs) gr_features().upload_costs(&now.uploads);
    return now;
}

struct Diagnostics {
    bool on;
    u64 interval_ns;
    u64 first, last; // first and last frame of the benchmark; both are 0 if there is none
};

} // namespace

static u64 diagnostics_interval_ms() {
    constexpr long USUAL = 5000, SHORTEST = 250, LONGEST = 600000;
    const char* text = env_text("PSX_RUNTIME_PERF_DIAG_MS");
    if (!*text) return USUAL;
    char* end;
    const long value = strtol(text, &end, 10);
    if (end != text && !*end) return u64(std::clamp(value, SHORTEST, LONGEST));
    log_error("ignoring invalid PSX_RUNTIME_PERF_DIAG_MS='%s'", text);
    return USUAL;
}

static void read_bench_window(Diagnostics& d) {
    const char* text = env_text("PSX_BENCH_WINDOW");
    if (!*text) return;
    char* end;
    const u64 first = strtoull(text, &end, 10), last = *end == ':' ? strtoull(end + 1, &end, 10) : 0;
    if (first >= 1 && last > first && !*end)
        d.first = first, d.last = last;
    else
        log_error("ignoring invalid PSX_BENCH_WINDOW='%s' (expected start:end, start >= 1, end > start)", text);
}

static const Diagnostics& diagnostics() {
    static const Diagnostics s_diagnostics = [] {
        Diagnostics d = {};
        d.on = env_on("PSX_RUNTIME_PERF_DIAG");
        if (!d.on) return d;
        const u64 interval = diagnostics_interval_ms();
        d.interval_ns = interval * 1000000;
        read_bench_window(d);
        char bench[64] = "";
        if (d.last) snprintf(bench, sizeof bench, ", bench=%llu:%llu", Count(d.first), Count(d.last));
        log_info("runtime perf diagnostics enabled: interval=%llu ms%s", Count(interval), bench);
        return d;
    }();
    return s_diagnostics;
}

static void report_bench(const Work& from, const Work& to) {
    const auto spent = [&](WorkKind kind) { return ms(to.ns[kind] - from.ns[kind]); };
    const auto native = [&](u64 OverlayCounters::*count) { return Count(to.native.*count - from.native.*count); };
    const Count unknown = to.unknown - from.unknown, unfit = native(&OverlayCounters::unfit);
    log_plain_info("[BENCH] window=%llu:%llu frames=%llu wall_ms=%.3f guest_work_ms=%.3f pacer_ms=%.3f "
                   "autocapture_main_ms=%.3f provider_poll_ms=%.3f dirty_insns=+%llu dirty_dispatches=+%llu "
                   "overlay_native=+%llu overlay_interp=+%llu overlay_loads=+%llu overlay_invalidations=+%llu "
                   "overlay_unregistered=+%llu overlay_stale=+%llu overlay_revalidations=+%llu capture_triggers=+%u "
                   "capture_overlays=+%u capture_last_dispatch_delta=%llu",
                   Count(from.frames), Count(to.frames), Count(to.frames - from.frames), ms(to.at - from.at), spent(WORK_GUEST),
                   spent(WORK_WAIT), spent(WORK_CAPTURE), spent(WORK_COMPILE), Count(to.instructions - from.instructions),
                   Count(to.blocks - from.blocks), native(&OverlayCounters::found), unknown + unfit,
                   native(&OverlayCounters::loaded), native(&OverlayCounters::replaced), unknown, unfit,
                   native(&OverlayCounters::compared), to.captures.captures - from.captures.captures,
                   to.captures.windows - from.captures.windows, Count(to.captures.pace));
}

static void report_cadence(const Work& from, const Work& to) {
    const double passed = seconds(to.at - from.at);
    const auto each_second = [&](u64 before, u64 now) { return double(now - before) / passed; };
    const auto share = [&](WorkKind kind) { return ms(to.ns[kind] - from.ns[kind]) / passed; };
    const auto upload = [&](u64 GlUploadCosts::*count) { return each_second(from.uploads.*count, to.uploads.*count); };
    log_info("runtime cadence: guest=%.2f Hz, spu=%.1f Hz, audio_fill=%.1f ms, underruns=+%llu, overflows=+%llu, "
             "corr=%+.5f; GL upload=%.1f calls/s %.1f rect/s %.2f Mpix/s, cpu=%.1f tex=%.1f draw=%.1f ms/s; work "
             "guest=%.1f pacer=%.1f autocapture=%.1f provider_poll=%.1f ms/s, dirty=%.0f insn/s %.0f dispatch/s; overlay "
             "native=+%llu interp=+%llu loads=+%llu revalidations=+%llu; capture triggers=+%u overlays=+%u "
             "last_dispatch_delta=%llu",
             each_second(from.frames, to.frames), each_second(from.spu_frames, to.spu_frames), to.audio_fill_ms,
             Count(to.underruns - from.underruns), Count(to.overflows - from.overflows), to.audio_correction,
             upload(&GlUploadCosts::flushes), upload(&GlUploadCosts::rects), upload(&GlUploadCosts::pixels) / 1e6,
             upload(&GlUploadCosts::convert_ns) / 1e6, upload(&GlUploadCosts::upload_ns) / 1e6,
             upload(&GlUploadCosts::blit_ns) / 1e6, share(WORK_GUEST), share(WORK_WAIT), share(WORK_CAPTURE),
             share(WORK_COMPILE), each_second(from.instructions, to.instructions), each_second(from.blocks, to.blocks),
             Count(to.native.found - from.native.found), Count(to.unknown - from.unknown + to.native.unfit - from.native.unfit),
             Count(to.native.loaded - from.native.loaded), Count(to.native.compared - from.native.compared),
             to.captures.captures - from.captures.captures, to.captures.windows - from.captures.windows,
             Count(to.captures.pace));
}

static u64 s_frame_end;

static void report_work() {
    static Work s_last, s_bench;
    const Diagnostics& d = diagnostics();
    if (!d.on) return;
    if (s_frame_end) note_work(WORK_GUEST, monotonic_ns() - s_frame_end);
    if (g_frame_count == d.first) s_bench = read_work();
    if (d.last && g_frame_count == d.last) report_bench(s_bench, read_work());
    if (s_last.at && monotonic_ns() - s_last.at < d.interval_ns) return;
    const Work now = read_work();
    if (s_last.at) report_cadence(s_last, now);
    s_last = now;
}

// --- Once a frame ---

void work_reports_frame_begins() {
    report_load();
    report_work();
}

void work_reports_frame_ends() {
    if (diagnostics().on) s_frame_end = monotonic_ns();
}
