#include "runtime/frame_generation/frame_generation.h"

#include "common/json.h"
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/frame_generation/frame_list.h"
#include "runtime/frame_generation/generator.h"
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/render/render_thread.h"

#include <cmath>

void gl_renderer_set_frame_generation(int on) {
    gl_enter("frame_generation");
    if (on && !g_gl.rth_on) {
        log_info("Smooth motion (frame generation) needs the render thread; off");
        on = 0;
    }
    if (on) log_info("Smooth motion (frame generation) on (render thread, from surplus only)");
    g_fg_settings.forced = env_is_1("PSX_FRAME_GEN_FORCE");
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

void gl_renderer_frame_gen_configure(double refresh_hz, double guest_hz) {
    g_fg_settings.refresh_hz = refresh_hz;
    if (guest_hz > 1) g_fg_settings.guest_hz = guest_hz;
}

void gl_renderer_frame_gen_hold(int kind, double seconds) {
    // Warped pictures cost almost the same at any scale, so they continue if a resolution is over its budget.
    const bool reproject = g_fg_settings.reproject;
    if (!g_frame_generator || (reproject && kind == FG_HOLD_OVER_BUDGET)) return;
    if (seconds <= 0) seconds = 0.1;
    if (reproject) seconds = std::min(seconds, 0.05);
    g_fg_settings.hold_reason = kind == FG_HOLD_OVER_BUDGET ? "dynres over budget" : "dynres stepped down";
    const u64 until = rt_now_ns() + u64(seconds * 1e9);
    if (until > g_fg_settings.hold_until) g_fg_settings.hold_until = until;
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
    const ContextToRead still("frame_gen"); // so that all numbers are from the same moment
    const FgReport& r = g_fg_report;
    const FgViewFit& view = r.fit.view[0];
    const FgPacing pacing = fg_pacing();
    const FgBreaker& breaker = pacing.breaker;
    const double now = double(rt_now_ns()) * 1e-9, held = double(g_fg_settings.hold_until) * 1e-9 - now;

    JsonText json(text, size);
    const auto count = [&](const char* name, u64 value) {
        json.format("%s\"%s\":%llu", json.length() ? "," : "", name, static_cast<unsigned long long>(value));
    };
    const auto number = [&](const char* name, double value, int decimals) {
        json.format(",\"%s\":%.*f", name, decimals, value);
    };
    const auto say = [&](const char* name, const char* reason) { json.format(",\"%s\":\"%s\"", name, reason ? reason : ""); };
    count("enabled", g_frame_generator != nullptr);
    count("active", g_frame_generator && g_gl.rth_on && fg_breaker_open(&breaker, now));
    count("forced", g_fg_settings.forced);
    count("generated", r.generated);
    count("real", r.real);
    count("flips", r.flips);
    count("dups", r.dups);
    count("flushed", r.flushed);
    count("not_planned", r.not_planned);
    count("last_n", u64(r.last_n));
    count("slots", u64(r.slots));
    count("flip_vblanks", u64(pacing.flip_vblanks));
    number("refresh_hz", g_fg_settings.refresh_hz, 1);
    number("real_ms", r.real_s * 1e3, 3);
    number("gen_ms", pacing.cost.avg * 1e3, 3);
    number("gen_cpu_ms", double(pacing.last_cost.cpu_ns) / 1e6, 3);
    number("gen_gpu_ms", double(pacing.last_cost.gpu_ns) / 1e6, 3);
    number("swap_ms", pacing.swap_s * 1e3, 3);
    number("match_ms", r.fit_s * 1e3, 3);
    count("prims", r.fit.prims);
    count("views", r.fit.views);
    count("pairs", view.pairs);
    count("inliers", view.inliers);
    count("src_triangles", r.known_triangles);
    number("breaker_s", std::max(breaker.hold_until - now, 0.0), 2);
    count("trips", breaker.trips);
    say("last_trip", breaker.reason);
    number("held_s", std::max(held, 0.0), 2);
    say("last_hold", g_fg_settings.hold_reason);
    count("swaps", g_host_ledger.swaps);
    count("gen_samples", pacing.cost.samples);
    count("gen_cold", pacing.cost.skipped);
    count("gen_probes", pacing.cost.probes);
    count("ignored_late", r.ignored_late);
    count("ignored_bp", r.ignored_backpressure);
    count("trips_late", r.trips_late);
    count("trips_backed_up", r.trips_backed_up);
    count("trips_behind", r.trips_behind);
    number("real_cpu_ms", g_frame_cost_averages.cpu_s * 1e3, 3);
    number("real_gpu_ms", g_frame_cost_averages.gpu_s * 1e3, 3);
    count("ceiling", u64(pacing.ceiling.cur));
    count("place_camera", r.fit.placed_camera);
    count("place_object", r.fit.placed_object);
    count("place_neighbour", r.fit.placed_neighbour);
    count("place_unchanged", r.fit.unchanged);
    number("cam_angle_deg", 2 * std::acos(std::min(std::fabs(view.q[0]), 1.0)) * 57.29578, 3);
    number("cam_shift", std::hypot(view.t[0], view.t[1], view.t[2]), 1);
    count("clamped", r.fit.clamped);
    count("guessed", r.fit.guessed);
    count("verdict_ok", r.fits);
    count("rejected", r.rejected);
    say("reject_why", r.reject);
    say("noplan_why", r.no_plan);
    count("skip_unplaced", r.skipped_unplaced);
    count("reprojected", r.reprojected);
    count("reproject_fallback", r.not_reprojected);
    count("reproject", g_fg_settings.reproject);
    count("rp_older", r.warped.with_older);
    count("rp_zn", r.warped.map_vertices);
    number("pz_scale", r.warped.depth_unit, 4);
    json.format(",\"rp_ms\":[0,%.3f,%.3f]", r.warped.map_s * 1e3, r.warped.warp_s * 1e3);
    json.format(",\"np\":[%u,%u,%u,%u]", r.no_room.breaker, r.no_room.stale, r.no_room.held, r.no_room.room);
    count("end_ahead", r.ended_ahead);
    count("end_bp", r.ended_backpressure);
    count("end_phase", r.ended_phase);
    return int(json.length());
}

extern constinit const GpuFrameGeneration GL_FRAME_GENERATION = {
    .set = gl_renderer_set_frame_generation,
    .set_method = gl_renderer_set_frame_generation_method,
    .configure = gl_renderer_frame_gen_configure,
    .hold = gl_renderer_frame_gen_hold,
    .counts = gl_renderer_frame_gen_counts,
    .costs = gl_renderer_frame_gen_costs,
};
