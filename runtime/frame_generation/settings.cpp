#include "runtime/frame_generation/frame_generation.h"

#include "runtime/frame_generation/frame_list.h"
#include "runtime/frame_generation/generator.h"
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/present/render_thread.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

void gl_renderer_set_frame_generation(int on) {
    gl_enter("frame_generation");
    const char* forced = std::getenv("PSX_FRAME_GEN_FORCE");
    g_fg_settings.forced = forced && *forced == '1';
    g_frame_generator = on ? &FRAME_GENERATOR : nullptr;
    if (!on) fg_end();
    fg_start();
    gte_fg_source_set(on);
    gpu_pgxp_rederive_enable();
}
void gl_renderer_set_frame_generation_method(int method) {
    gl_enter("frame_generation_method");
    const bool reproject = method == FG_REPROJECTION;
    if (reproject == g_fg_settings.reproject) return;
    g_fg_settings.reproject = reproject;
    if (!g_frame_generator) return;
    fg_end();
    fg_start();
}
int gl_renderer_frame_generation_method() { return g_fg_settings.reproject ? FG_REPROJECTION : FG_REDRAW; }

int gl_renderer_frame_generation() { return g_frame_generator != nullptr; }

void gl_renderer_frame_gen_configure(double refresh_hz, double guest_hz) {
    g_fg_settings.refresh_hz = refresh_hz;
    if (guest_hz > 1) g_fg_settings.guest_hz = guest_hz;
}

void gl_renderer_frame_gen_hold(int kind, double seconds) {
    // Bent pictures cost the same at any scale, nearly.
    const bool reproject = g_fg_settings.reproject;
    if (!g_frame_generator || (reproject && kind == FG_HOLD_OVER_BUDGET)) return;
    if (seconds <= 0) seconds = 0.1;
    if (reproject) seconds = std::min(seconds, 0.05);
    const u64 until = rt_now_ns() + u64(seconds * 1e9);
    if (until > g_fg_settings.hold_until) g_fg_settings.hold_until = until;
}

void gl_renderer_fg_source(const u32 ids[3], const i32 seen[9], const i32 h[3], const i32 x[3],
                           const i32 y[3]) {
    if (!g_frame_generator || !gl_records()) return;
    FgSourceRecord record = {{}, {x[0], y[0], x[1], y[1], x[2], y[2]}, {}, {}};
    std::copy(ids, ids + 3, record.id);
    std::copy(seen, seen + 9, record.seen);
    std::copy(h, h + 3, record.h);
    void* room = rt_cmd_begin(RTH_SOURCE, 0, sizeof record);
    if (!room) return;
    std::memcpy(room, &record, sizeof record);
    rt_cmd_commit();
}

// --- Reports ---

void gl_renderer_frame_gen_counts(u64* generated, u64* real) {
    if (generated) *generated = g_fg_report.generated;
    if (real) *real = g_fg_report.real;
}

void gl_renderer_frame_gen_costs(u64* generated, u64* measured, u64* cost_ns) {
    *generated = g_fg_report.generated;
    *measured = g_fg_report.measured;
    *cost_ns = g_fg_report.cost_ns;
}

int gl_renderer_frame_gen_json(char* text, size_t size) {
    const FgReport& r = g_fg_report;
    const FgBreaker& b = fg_breaker();
    const double now = double(rt_now_ns()) * 1e-9, held = double(g_fg_settings.hold_until) * 1e-9 - now;
    const auto n = [](u64 value) { return static_cast<unsigned long long>(value); };
    const auto said = [](const char* reason) { return reason ? reason : ""; };
    return std::snprintf(
        text, size,
        "\"enabled\":%d,\"active\":%d,\"forced\":%d,\"generated\":%llu,\"real\":%llu,\"flips\":%llu,\"dups\":"
        "%llu,"
        "\"flushed\":%llu,\"not_planned\":%llu,\"last_n\":%d,\"slots\":%d,\"refresh_hz\":%.1f,\"gen_ms\":%."
        "3f,"
        "\"real_cpu_ms\":%.3f,\"real_gpu_ms\":%.3f,\"prims\":%u,\"views\":%u,\"pairs\":%u,\"inliers\":%u,"
        "\"breaker_s\":%.2f,\"trips\":%u,\"last_trip\":\"%s\",\"held_s\":%.2f,\"place_camera\":%u,\"place_"
        "object\":%u,"
        "\"place_neighbour\":%u,\"place_unchanged\":%u,\"rejected\":%llu,\"reject_why\":\"%s\",\"noplan_"
        "why\":\"%s\","
        "\"end_ahead\":%llu,\"reproject\":%d,\"reprojected\":%llu",
        g_frame_generator != nullptr, g_frame_generator && g_gl.rth_on && fg_breaker_open(&b, now),
        g_fg_settings.forced, n(r.generated), n(r.real), n(r.flips), n(r.dups), n(r.flushed),
        n(r.not_planned), r.last_n, r.slots, double(g_fg_settings.refresh_hz), fg_cost_average() * 1e3,
        g_frame_cost_averages.cpu_s * 1e3, g_frame_cost_averages.gpu_s * 1e3, r.fit.prims, r.fit.views,
        r.fit.view[0].pairs, r.fit.view[0].inliers, std::max(b.hold_until - now, 0.0), b.trips,
        said(b.reason), std::max(held, 0.0), r.fit.placed_camera, r.fit.placed_object, r.fit.placed_neighbour,
        r.fit.unchanged, n(r.rejected), said(r.reject), said(r.no_plan), n(r.ended_ahead),
        g_fg_settings.reproject, n(r.reprojected));
}
