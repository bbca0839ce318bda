// Measures the load of each frame, and passes it to one of the two controllers, depending on whether a render thread draws.
#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/gpu/gpu.h"
#include "runtime/netplay/netplay.h"
#include "runtime/overlay/compiler.h"
#include "runtime/render/features.h"
#include "runtime/render/render_thread.h"
#include "runtime/resolution/emulation_thread_control.h"
#include "runtime/resolution/render_thread_control.h"
#include "runtime/resolution/resolution_local.h"
#include "runtime/window/cadence.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdio>
#include <fmt/core.h>
#include <utility>

namespace {

// Totals that only grow. Times are in nanoseconds.
struct Totals {
    u64 at;
    u64 not_busy_ns; // time spent waiting, or on work that isn't the game's
    HostLedger ledger;
    GlFrameCosts costs; // costs of the render thread
    u64 backpressure;
    u64 generated, measured, generated_ns; // pictures between the guest's frames
};

struct {
    bool on;
    int reference_lines;
    DynresController load; // the controller that is used while the emulation thread draws
    DynrtController cost;  // the controller that is used while a render thread draws
    bool by_cost;          // true if `cost` is used, false if `load` is
    Totals last;           // totals at the last frame; `at` is 0 before the first frame
    u64 waited_ns;         // how long the frame loop has waited since it began
    u64 steps_ns;          // time spent on changing the level since the frame loop began
    struct {
        int from, to; // `to` is 0 if there was no step since the last frame
        double ms;
    } step;
    Totals traced;  // totals at the last decision
    double pause_s; // length of the pause that dynres_pause has requested
    bool game_started;
    int window_w, window_h;
    const char* reason; // reason of the last pause, or "" if there is none
    FILE* trace;
    u64 trace_start;
} g_dynres;

double seconds(u64 ns) { return double(ns) / 1e9; }
double now_s() { return seconds(monotonic_ns()); }

ResolutionLevels& levels() { return g_dynres.by_cost ? g_dynres.cost.levels : g_dynres.load.levels; }
DynresStats scale_stats() {
    // The scale is read from stats(), because other reports would stop the render thread.
    DynresStats stats = {};
    if (const GpuLiveScale* renderer = gr_features().live_scale) renderer->stats(&stats);
    return stats;
}
int live_scale() { return std::max(scale_stats().scale, 1); }

// --- The trace ---

void open_trace() {
    const char* path = env_text("PSX_DYNRES_TRACE");
    if (!*path) return;
    g_dynres.trace = fopen(path, "wb");
    g_dynres.trace_start = monotonic_ns();
    if (!g_dynres.trace) return log_error("PSX_DYNRES_TRACE: can't write %s", path);
    fputs("t_s,level,load,late,vblank_hz,decision\n", g_dynres.trace);
}

double mean_ms(u64 ns, u64 frames) { return frames ? double(ns) / 1e6 / double(frames) : 0; }

double trace_time() { return seconds(monotonic_ns() - g_dynres.trace_start); }

void trace_step(double interval_s) {
    const auto step = std::exchange(g_dynres.step, {});
    if (g_dynres.trace && step.to)
        fprintf(g_dynres.trace, "%.3f,%d,,,,step %d->%d %.2f ms interval %.2f ms\n", trace_time(), step.to, step.from, step.to,
                step.ms, interval_s * 1e3);
}

void trace_decision(const Totals& now, const char* reason) {
    if (!g_dynres.trace) return;
    const int level = levels().level;
    if (!g_dynres.by_cost) {
        const DynresController& c = g_dynres.load;
        fprintf(g_dynres.trace, "%.3f,%d,%.3f,%d,%.2f,%s\n", trace_time(), level, c.load, c.late, c.vblank_hz, reason);
    } else {
        const DynrtController& c = g_dynres.cost;
        const GlFrameCosts &costs = now.costs, &before = g_dynres.traced.costs;
        if (!g_dynres.traced.at)
            fputs("# render thread: t_s,level,load,bp_share,guest_hz,cpu_ms,gpu_ms,guest_bound,decision\n", g_dynres.trace);
        fprintf(g_dynres.trace, "%.3f,%d,%.3f,%.3f,%.2f,%.2f,%.2f,%d,%s\n", trace_time(), level, c.load, c.bp_share, c.guest_hz,
                mean_ms(costs.cpu_ns - before.cpu_ns, costs.frames - before.frames),
                mean_ms(costs.gpu_ns - before.gpu_ns, costs.gpu_frames - before.gpu_frames), c.guest_bound, reason);
        g_dynres.traced = now;
    }
    fflush(g_dynres.trace);
}

// --- Steps ---

void hold_generation(int kind, double for_seconds) {
    if (const GpuFrameGeneration* generation = gr_features().frame_generation) generation->hold(kind, for_seconds);
}

void dynres_apply_level(int level) {
    const int before = live_scale();
    if (level == before) return;
    const GpuFeatures& renderer = gr_features();
    const u64 start = monotonic_ns();
    if (!renderer.live_scale || !renderer.live_scale->step_now(level)) return;
    const u64 took = monotonic_ns() - start;
    if (level < before) hold_generation(FG_HOLD_SCALE_STEP, 0.25); // the game itself has too little time
    dynres_note_step_cost(g_dynres.load, seconds(took));
    g_dynres.steps_ns += took;
    g_dynres.step = {before, level, double(took) / 1e6};
}

// --- Measuring ---

Totals measure() {
    const GpuFeatures& renderer = gr_features();
    Totals now = {};
    now.at = monotonic_ns();
    renderer.live_scale->ledger(&now.ledger);
    now.not_busy_ns = g_dynres.waited_ns + g_dynres.steps_ns + now.ledger.wait_ns + now.ledger.pass_ns;
    if (!g_dynres.by_cost) return now;
    renderer.threads->costs(&now.costs);
    if (renderer.frame_generation) renderer.frame_generation->costs(&now.generated, &now.measured, &now.generated_ns);
    now.backpressure = rt_backpressure_ns();
    return now;
}

// Returns how long this thread was busy during a frame. If the frame was late, waiting for a swap counts as well, because the
// graphics card can't keep up.
double busy_seconds(const Totals& now, const Totals& last, double interval, double period) {
    const HostLedger &a = last.ledger, &b = now.ledger;
    double not_busy = seconds(now.not_busy_ns - last.not_busy_ns);
    if (interval <= g_dynres.load.params.late_factor * period || b.pass_ns > a.pass_ns)
        not_busy += seconds(b.swap_ns - a.swap_ns);
    // If several blended pictures were shown, only one of them counts as the game's.
    const double pictures = double(b.interp_presents - a.interp_presents);
    if (pictures > 1) not_busy += seconds(b.interp_ns - a.interp_ns) * (pictures - 1) / pictures;
    return std::max(interval - not_busy, 0.0);
}

// Estimates how long pictures between the guest's frames took. Uses their mean cost, because the cost of a picture only becomes
// known some pictures later.
double generating_seconds(const Totals& now, const Totals& last) {
    return now.measured ? seconds(now.generated_ns) / double(now.measured) * double(now.generated - last.generated) : 0;
}

struct Pause {
    const char* reason; // null if there is no pause
    double seconds;
    bool unstable; // true if this frame must not be counted at all
};

bool window_has_changed() {
    int w = 0, h = 0;
    SDL_GetWindowSizeInPixels(g_sdl_window, &w, &h);
    const bool changed = g_dynres.window_w && (w != g_dynres.window_w || h != g_dynres.window_h);
    g_dynres.window_w = w;
    g_dynres.window_h = h;
    return changed;
}

// Returns whether, why and for how long measurements have to pause. Later rules override earlier ones.
Pause look_for_pause() {
    Pause pause = {nullptr, 0, false};
    const bool started = game_has_started();
    if (!started)
        pause = {"boot", 0, true};
    else if (!g_dynres.game_started)
        pause = {"game entry", 5, false};
    g_dynres.game_started = started;
    if (g_is_fast_forwarded) pause = {"fast-forward", 1, true};
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    if (display.is_24bit || display.disabled || mdec_recently_active(2)) pause = {"FMV or no display", 1, true};
    if (autocompile_busy() && !psx_netplay_is_resimulating()) pause = {"overlay compile", 1, true};
    if (window_has_changed()) pause = {"window resize", 1, pause.unstable};
    if (g_dynres.pause_s > 0) pause = {"savestate load", std::max(g_dynres.pause_s, pause.seconds), pause.unstable};
    g_dynres.pause_s = 0;
    return pause;
}

// --- The two ways of drawing ---

bool choose_controller() {
    const GpuThreads* threads = gr_features().threads;
    const bool by_cost = threads && threads->active();
    if (by_cost == g_dynres.by_cost) return false;
    const ResolutionLevels before = levels();
    g_dynres.by_cost = by_cost;
    if (threads) threads->measure(by_cost);
    if (by_cost)
        dynrt_init(g_dynres.cost, {}, before.floor, before.ceiling, live_scale());
    else
        dynres_init(g_dynres.load, {}, before.floor, before.ceiling, live_scale());
    if (before.forced) levels_force(levels(), before.forced);
    return true;
}

int decide(const Totals& now, const Pause& pause) {
    const Totals& last = g_dynres.last;
    const double period = g_frame_period_ms / 1000, interval = seconds(now.at - last.at), clock = now_s();
    if (g_dynres.by_cost) {
        if (pause.seconds > 0) dynrt_hold(g_dynres.cost, clock, pause.seconds);
        if (pause.seconds > 0 && !pause.unstable) dynrt_arm_descent(g_dynres.cost);
        const double generating = generating_seconds(now, last);
        return dynrt_sample(g_dynres.cost, clock,
                            {period, interval, int(now.costs.frames - last.costs.frames),
                             seconds(now.costs.cost_ns - last.costs.cost_ns) + generating,
                             seconds(now.backpressure - last.backpressure), pause.unstable, generating});
    }
    if (pause.seconds > 0) dynres_hold(g_dynres.load, clock, pause.seconds);
    return dynres_sample(g_dynres.load, clock, {period, interval, busy_seconds(now, last, interval, period), pause.unstable});
}

} // namespace

// --- Frame loop ---

void dynres_note_wait(u64 ns) { g_dynres.waited_ns += ns; }
void dynres_pause(double for_seconds) { g_dynres.pause_s = std::max(g_dynres.pause_s, for_seconds); }

void dynres_tick() {
    if (!g_dynres.on || !gr_features().live_scale) return;
    const bool changed = choose_controller();
    const Totals now = measure();
    const Pause pause = look_for_pause();
    if (g_dynres.last.at && !changed) {
        trace_step(seconds(now.at - g_dynres.last.at));
        const u64 windows = levels().windows;
        const char* before = std::exchange(levels().last_reason, nullptr);
        const int level = decide(now, pause);
        const char* reason = levels().last_reason;
        if (!reason) levels().last_reason = before;
        if (pause.reason)
            g_dynres.reason = pause.reason;
        else if (now_s() >= levels().held_until)
            g_dynres.reason = "";
        if (levels().windows != windows) trace_decision(now, reason ? reason : "");
        if (g_dynres.by_cost && g_dynres.cost.over) hold_generation(FG_HOLD_OVER_BUDGET, 0.1);
        dynres_apply_level(level);
    }
    g_dynres.last = now;
}

// --- Start and end ---

void dynres_stop() {
    if (g_dynres.trace) fclose(g_dynres.trace);
    g_dynres = {};
    g_dynres.reason = "";
}

void dynres_setup(int min_lines, int reference_lines) {
    dynres_stop();
    const int ceiling = scale_stats().ceiling;
    const int floor = std::clamp((min_lines + reference_lines - 1) / reference_lines, 1, ceiling);
    dynres_init(g_dynres.load, {}, floor, ceiling, ceiling);
    dynrt_init(g_dynres.cost, {}, floor, ceiling, ceiling);
    g_dynres.on = ceiling > floor;
    g_dynres.reference_lines = reference_lines;
    if (const int level = env_number("PSX_DYNRES_FORCE", 0); level > 0) {
        g_dynres.on = true;
        dynrt_force(g_dynres.cost, level);
        dynres_apply_level(dynres_force(g_dynres.load, level));
    }
    open_trace();
    log_info("dynamic resolution %s: %dx..%dx (%d..%d lines)", g_dynres.on ? "on" : "inert (floor = ceiling)", floor, ceiling,
             floor * reference_lines, ceiling * reference_lines);
}

// --- For debuggers ---

void psx_dynres_summary(int* on, int* level, int* floor, int* ceiling) {
    *on = g_dynres.on;
    *level = live_scale();
    *floor = g_dynres.on ? levels().floor : 0;
    *ceiling = scale_stats().ceiling;
}

double psx_dynres_load() { return g_dynres.by_cost ? g_dynres.cost.load : g_dynres.load.load; }

int psx_dynres_force(int level) {
    if (!g_dynres.on) return -1;
    const int now = g_dynres.by_cost ? dynrt_force(g_dynres.cost, level) : dynres_force(g_dynres.load, level);
    dynres_apply_level(now);
    return now;
}

// Returns the inputs of the active controller, as JSON members.
static std::string measured_members() {
    if (const DynresController& c = g_dynres.load; !g_dynres.by_cost)
        return fmt::format(R"("late":{},"vblank_hz":{:.2f},"step_cost_ms":{:.2f})", c.late, c.vblank_hz, c.step_cost * 1e3);
    const DynrtController& c = g_dynres.cost;
    GlFrameCosts costs = {};
    if (const GpuThreads* threads = gr_features().threads) threads->costs(&costs);
    return fmt::format(R"("cpu_ms":{:.2f},"gpu_ms":{:.2f},"frames_measured":{},"gpu_frames":{},"frames_dropped":{},)",
                       mean_ms(costs.cpu_ns, costs.frames), mean_ms(costs.gpu_ns, costs.gpu_frames), costs.frames,
                       costs.gpu_frames, costs.dropped) +
           fmt::format(R"("bp_share":{:.3f},"guest_hz":{:.2f},"guest_bound":{:d},"over":{:d},"guest_bound_windows":{},)"
                       R"("thin_windows":{},"fast_downs":{},"descent_armed":{:d})",
                       c.bp_share, c.guest_hz, c.guest_bound, c.over, c.guest_bound_windows, c.thin_windows, c.fast_downs,
                       c.descent_armed);
}

// Returns, as JSON members, how long the last change of the scale took, and how often surfaces were allocated again.
static std::string step_members(const DynresStats& s) {
    return fmt::format(R"("deferred":{},"last_prep_ms":{:.2f},"last_seed_ms":{:.2f},"last_wide_ms":{:.2f},"hr_reallocs":{},)"
                       R"("wide_reallocs":{})",
                       s.deferred, s.last_prep_ms, s.last_vram_ms, s.last_wide_ms, s.hr_reallocs, s.wide_reallocs);
}

// Returns, as JSON members, for how many more seconds steps down, and steps up to each level, are blocked.
static std::string blocked_members(const ResolutionLevels& l) {
    const double now = now_s();
    std::string up;
    for (int level = l.floor + 1; level <= l.ceiling; level++)
        if (const double left = levels_up_blocked_s(l, level, now); left > 0)
            up += fmt::format("{}\"{}\":{:.1f}", up.empty() ? "" : ",", level, left);
    return fmt::format(R"("down_blocked_s":{:.1f},"up_blocked":{{{}}})", std::max(l.down_blocked_until - now, 0.0), up);
}

int psx_dynres_status_json(char* text, size_t size) {
    const ResolutionLevels& l = levels();
    const DynresStats steps = scale_stats();
    const double held = std::max(l.held_until - now_s(), 0.0);
    return snprintf(text, size,
                    "\"mode\":\"%s\",\"enabled\":%d,\"requested\":%d,\"ceiling\":%d,\"floor\":%d,\"level\":%d,"
                    "\"internal_lines\":%d,\"forced\":%d,\"load\":%.3f,\"hold\":\"%s\",\"hold_s\":%.1f,"
                    "\"last_reason\":\"%s\",\"downs\":%llu,\"ups\":%llu,\"undos\":%llu,\"relapses\":%llu,"
                    "\"windows\":%llu,\"held_windows\":%llu,\"steps\":%llu,\"last_from\":%d,\"last_to\":%d,"
                    "\"last_ms\":%.2f,\"scaled_share\":%.2f,%s,%s,%s",
                    g_dynres.by_cost ? "render_thread" : "load", g_dynres.on, resolution_wanted(), l.ceiling, l.floor,
                    live_scale(), live_scale() * g_dynres.reference_lines, l.forced, psx_dynres_load(),
                    g_dynres.reason ? g_dynres.reason : "", held, l.last_reason ? l.last_reason : "",
                    (unsigned long long)l.downs, (unsigned long long)l.ups, (unsigned long long)l.undos,
                    (unsigned long long)l.relapses, (unsigned long long)l.windows, (unsigned long long)l.held_windows,
                    (unsigned long long)steps.steps, steps.last_from, steps.last_to, steps.last_ms, l.scaled_share,
                    step_members(steps).c_str(), measured_members().c_str(), blocked_members(l).c_str());
}
