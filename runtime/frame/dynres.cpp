// Measures how busy each frame was and hands that to the controller that suits the way of drawing.
#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/frame/cadence.h"
#include "runtime/frame/resolution_local.h"
#include "runtime/frame_generation/frame_generation.h"
#include "runtime/gpu/gpu.h"
#include "runtime/host/window.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/present/render_cost_control.h"
#include "runtime/present/render_thread.h"
#include "runtime/present/resolution_control.h"
#include "runtime/render/backend.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdio>

namespace {

struct Totals { // nanoseconds, ever rising
    u64 at, beside, render, backpressure, frames;
};

struct {
    bool on;
    int reference_lines;
    DynresController load; // drawing on the emulation thread
    DynrtController cost;  // on a thread of its own
    bool by_cost;          // the second one decides
    Totals last;           // of the last frame; at 0: none yet
    u64 waited_ns;         // by the frame loop, since it began
    u64 steps_ns;          // what changing the level took, the same
    double pause_s;        // asked for from outside
    bool game_started;
    int window_w, window_h;
    const char* reason; // of the last pause; "" when there is none
    FILE* trace;
    u64 trace_start;
} g_dynres;

double seconds(u64 ns) { return double(ns) / 1e9; }
double now_s() { return seconds(monotonic_ns()); }

ResolutionLevels& levels() { return g_dynres.by_cost ? g_dynres.cost.levels : g_dynres.load.levels; }
int live_scale() {
    DynresStats stats; // unlike other reports it doesn't stop the render thread
    gl_renderer_dynres_stats(&stats);
    return std::max(stats.scale, 1);
}

// --- The trace --------------------------------------------------------------------------------------------------------

void open_trace() {
    const char* path = env_text("PSX_DYNRES_TRACE");
    if (!*path) return;
    g_dynres.trace = fopen(path, "wb");
    g_dynres.trace_start = monotonic_ns();
    if (g_dynres.trace) fputs("t_s,level,load,late,vblank_hz,decision\n", g_dynres.trace);
}

double trace_time() { return seconds(monotonic_ns() - g_dynres.trace_start); }

void trace_decision(u64 windows_before) {
    const ResolutionLevels& l = levels();
    if (!g_dynres.trace || l.windows == windows_before) return;
    const double load = g_dynres.by_cost ? g_dynres.cost.load : g_dynres.load.load;
    const double hz = g_dynres.by_cost ? g_dynres.cost.guest_hz : g_dynres.load.vblank_hz;
    fprintf(g_dynres.trace, "%.3f,%d,%.3f,%d,%.2f,%s\n", trace_time(), l.level, load,
            g_dynres.by_cost ? int(g_dynres.cost.over) : g_dynres.load.late, hz, l.last_reason);
    fflush(g_dynres.trace);
}

// --- Steps ------------------------------------------------------------------------------------------------------------

void dynres_apply_level(int level) {
    const int before = live_scale();
    if (level == before) return;
    const u64 start = monotonic_ns();
    if (!gl_renderer_step_internal_scale_now(level)) return;
    const u64 took = monotonic_ns() - start;
    if (level < before) gl_renderer_frame_gen_hold(FG_HOLD_SCALE_STEP, 0.25); // the game itself has too little time
    dynres_note_step_cost(g_dynres.load, seconds(took));
    g_dynres.steps_ns += took;
    if (g_dynres.trace)
        fprintf(g_dynres.trace, "%.3f,%d,,,,step %d->%d %.2f ms\n", trace_time(), level, before, level,
                double(took) / 1e6);
}

// --- Measuring --------------------------------------------------------------------------------------------------------

// Presentation may be shown several times a guest frame; only the first counts as work for the game.
Totals measure() {
    HostLedger ledger;
    gl_renderer_host_ledger(&ledger);
    Totals now = {monotonic_ns(), 0, 0, 0, 0};
    now.beside = g_dynres.waited_ns + g_dynres.steps_ns + ledger.wait_ns + ledger.swap_ns + ledger.pass_ns;
    if (!g_dynres.by_cost) return now;
    GlFrameCosts costs;
    RtStats thread;
    gl_renderer_render_thread_costs(&costs);
    rt_get_stats(&thread);
    now.render = costs.cost_ns;
    now.frames = costs.frames;
    now.backpressure = thread.backpressure_ns + thread.ring_full_ns;
    return now;
}

struct Pause {
    const char* reason; // null: none
    double seconds;
    bool unstable; // this frame doesn't count at all
};

bool window_has_changed() {
    int w = 0, h = 0;
    SDL_GetWindowSizeInPixels(g_sdl_window, &w, &h);
    const bool changed = g_dynres.window_w && (w != g_dynres.window_w || h != g_dynres.window_h);
    g_dynres.window_w = w;
    g_dynres.window_h = h;
    return changed;
}

// Later rules go before earlier ones.
Pause look_for_pause() {
    Pause pause = {nullptr, 0, false};
    const bool started = fntrace_is_game_started();
    if (!started)
        pause = {"boot", 0, true};
    else if (!g_dynres.game_started)
        pause = {"game entry", 5, false};
    g_dynres.game_started = started;
    if (fast_forward_speed()) pause = {"fast-forward", 1, true};
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    if (display.is_24bit || display.disabled || mdec_recently_active(2))
        pause = {"FMV or no display", 1, true};
    if (window_has_changed()) pause = {"window resize", 1, pause.unstable};
    if (g_dynres.pause_s > 0)
        pause = {"savestate load", std::max(g_dynres.pause_s, pause.seconds), pause.unstable};
    g_dynres.pause_s = 0;
    return pause;
}

// --- The two ways of drawing ------------------------------------------------------------------------------------------

bool choose_controller() {
    const bool by_cost = gl_renderer_render_thread_active() != 0;
    if (by_cost == g_dynres.by_cost) return false;
    const ResolutionLevels before = levels();
    g_dynres.by_cost = by_cost;
    gl_renderer_render_thread_measure(by_cost);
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
        return dynrt_sample(g_dynres.cost, clock,
                            {period, interval, int(now.frames - last.frames),
                             seconds(now.render - last.render), seconds(now.backpressure - last.backpressure),
                             pause.unstable, 0});
    }
    if (pause.seconds > 0) dynres_hold(g_dynres.load, clock, pause.seconds);
    const double busy = std::max(interval - seconds(now.beside - last.beside), 0.0);
    return dynres_sample(g_dynres.load, clock, {period, interval, busy, pause.unstable});
}

} // namespace

// --- Frame loop -------------------------------------------------------------------------------------------------------

void dynres_note_wait(u64 ns) { g_dynres.waited_ns += ns; }
void dynres_pause(double for_seconds) { g_dynres.pause_s = std::max(g_dynres.pause_s, for_seconds); }

void dynres_tick() {
    if (!g_dynres.on || gr_backend() != GR_OPENGL) return;
    const bool changed = choose_controller();
    const Totals now = measure();
    const Pause pause = look_for_pause();
    if (g_dynres.last.at && !changed) {
        const u64 windows = levels().windows;
        const int level = decide(now, pause);
        if (pause.reason)
            g_dynres.reason = pause.reason;
        else if (now_s() >= levels().held_until)
            g_dynres.reason = "";
        trace_decision(windows);
        if (g_dynres.by_cost && g_dynres.cost.over) gl_renderer_frame_gen_hold(FG_HOLD_OVER_BUDGET, 0.1);
        dynres_apply_level(level);
    }
    g_dynres.last = now;
}

// --- Start and end ----------------------------------------------------------------------------------------------------

void dynres_stop() {
    if (g_dynres.trace) fclose(g_dynres.trace);
    g_dynres = {};
    g_dynres.reason = "";
}

void dynres_setup(int min_lines, int reference_lines) {
    dynres_stop();
    const int ceiling = gl_renderer_dynamic_resolution_ceiling();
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
    log_info("dynamic resolution %s: %dx..%dx (%d..%d lines)", g_dynres.on ? "on" : "inert (floor = ceiling)",
             floor, ceiling, floor * reference_lines, ceiling * reference_lines);
}

// --- For debuggers ----------------------------------------------------------------------------------------------------

void psx_dynres_summary(int* on, int* level, int* floor, int* ceiling) {
    *on = g_dynres.on;
    *level = live_scale();
    *floor = g_dynres.on ? levels().floor : 0;
    *ceiling = gl_renderer_dynamic_resolution_ceiling();
}

double psx_dynres_load() { return g_dynres.by_cost ? g_dynres.cost.load : g_dynres.load.load; }

int psx_dynres_force(int level) {
    if (!g_dynres.on) return -1;
    const int now = g_dynres.by_cost ? dynrt_force(g_dynres.cost, level) : dynres_force(g_dynres.load, level);
    dynres_apply_level(now);
    return now;
}

int psx_dynres_status_json(char* text, size_t size) {
    const ResolutionLevels& l = levels();
    DynresStats steps;
    gl_renderer_dynres_stats(&steps);
    const double held = std::max(l.held_until - now_s(), 0.0);
    return snprintf(
        text, size,
        "\"mode\":\"%s\",\"enabled\":%d,\"requested\":%d,\"ceiling\":%d,\"floor\":%d,\"level\":%d,"
        "\"internal_lines\":%d,\"forced\":%d,\"load\":%.3f,\"hold\":\"%s\",\"hold_s\":%.1f,"
        "\"last_reason\":\"%s\",\"downs\":%llu,\"ups\":%llu,\"undos\":%llu,\"relapses\":%llu,"
        "\"windows\":%llu,\"held_windows\":%llu,\"steps\":%llu,\"last_from\":%d,\"last_to\":%d,"
        "\"last_ms\":%.2f",
        g_dynres.by_cost ? "render_thread" : "load", g_dynres.on, resolution_wanted(), l.ceiling, l.floor,
        live_scale(), live_scale() * g_dynres.reference_lines, l.forced,
        psx_dynres_load(), g_dynres.reason ? g_dynres.reason : "",
        held, l.last_reason ? l.last_reason : "", (unsigned long long)l.downs, (unsigned long long)l.ups,
        (unsigned long long)l.undos, (unsigned long long)l.relapses, (unsigned long long)l.windows,
        (unsigned long long)l.held_windows, (unsigned long long)steps.steps, steps.last_from, steps.last_to,
        steps.last_ms);
}
