// Plans how many pictures to draw between two of the guest's frames, based on how long the last ones took.
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/render_pass/gl_passes_local.h"
#include "runtime/render_pass/phases.h"
#include "runtime/render_pass/render_pass.h"

#include <cmath>
#include <utility>

static RenderPassCost s_cost; // cost of a pass for pictures of s_cost_w x s_cost_h pixels
static int s_cost_w, s_cost_h;
static u32 s_allocations_before;
static HostLedger s_last_ledger; // the ledger at the last plan
static double s_present_cost;    // cost of showing one picture, in ns
static RenderPassPlanDiag s_diag;

static double budget_share() {
    static const double s_share = [] {
        constexpr int USUAL = 80;
        const int percent = env_number("PSX_RENDER_PASS_BUDGET", USUAL);
        return (percent >= 5 && percent <= 100 ? percent : USUAL) / 100.0;
    }();
    return s_share;
}

// Times since the last plan, in ns.
struct HostTimes {
    double idle, present, passes;
    u64 pictures;
};
static HostTimes take_times() {
    const HostLedger& now = g_host_ledger;
    const HostLedger last = std::exchange(s_last_ledger, now);
    return {double(now.wait_ns - last.wait_ns), double(now.interp_ns - last.interp_ns), double(now.pass_ns - last.pass_ns),
            now.interp_presents - last.interp_presents};
}

static RenderPassPlanInput plan_input(const InterpolationNow& now, u32 period, u32 offset, const HostTimes& times, u32 room) {
    const double frame = 1e9 / now.guest_hz;
    RenderPassPlanInput in = {
        now.schedule.next_due, now.schedule.step, now.schedule.end + offset * frame, period * frame, 0, 0, room};
    if (s_cost_w == now.w && s_cost_h == now.h) in.pass_cost = render_pass_cost_estimate(&s_cost);
    const double slack = std::max(0.0, times.idle + times.present - 2 * s_present_cost);
    in.budget = render_pass_budget(slack, times.passes, in.span_length, budget_share());
    s_diag.slack_ms = slack / 1e6;
    return in;
}

static void note_plan(const HostTimes& times, const RenderPassPlanInput& in, u32 candidates, u32 planned) {
    s_diag.plans++;
    s_diag.starved += candidates && !planned && in.budget <= 0;
    s_diag.idle_ms = times.idle / 1e6;
    s_diag.present_ms = times.present / 1e6;
    s_diag.pass_ms = times.passes / 1e6;
    s_diag.present_cost_ms = 2 * s_present_cost / 1e6;
    s_diag.span_ms = in.span_length / 1e6;
    s_diag.cost_ms = in.pass_cost / 1e6;
    s_diag.budget_ms = in.budget / 1e6;
    s_diag.candidates = int(candidates);
    s_diag.planned = int(planned);
}

u32 gl_renderer_pass_plan(u32 period, u32 offset, u32* phases, u32 capacity, u32* candidates) {
    gl_enter("pass_plan");
    const HostTimes times = take_times();
    if (times.pictures) s_present_cost = render_pass_ema(s_present_cost, times.present / double(times.pictures));
    u32 offered = 0;
    if (candidates) *candidates = 0;
    const InterpolationNow now = interpolation_now();
    const u32 room = std::min(pass_set_room(now.w, now.h), capacity);
    if (gl_renderer_pass_unavailable() != PASS_READY || !times.pictures || !phases || !room || now.schedule.step <= 0) return 0;
    RenderPassPlanInput in = plan_input(now, period, offset, times, room);
    u32 planned = render_pass_plan_phases(&in, phases, &offered);
    if (offered && in.pass_cost > 0 && render_pass_cost_note_plan(&s_cost)) {
        g_pass_counts.rewarms++;
        in.pass_cost = 0;
        planned = render_pass_plan_phases(&in, phases, nullptr);
    }
    note_plan(times, in, offered, planned);
    if (candidates) *candidates = offered;
    return planned;
}

void gl_renderer_pass_plan_diag(RenderPassPlanDiag* out) { *out = s_diag; }

void gl_renderer_pass_note_cost(u64 ns) {
    gl_enter("pass_note_cost");
    const InterpolationNow now = interpolation_now();
    if (s_cost_w != now.w || s_cost_h != now.h) s_cost = {};
    s_cost_w = now.w;
    s_cost_h = now.h;
    const bool made_textures = std::exchange(s_allocations_before, g_pass_allocations) != g_pass_allocations;
    render_pass_cost_add(&s_cost, double(ns), made_textures);
    ledger_add(g_host_ledger.pass_ns, ns);
}

void gl_renderer_pass_diag(PassCounts* out) {
    gl_enter("pass_diag");
    g_pass_counts.cost_us = u64(render_pass_cost_estimate(&s_cost) / 1000);
    g_pass_counts.frames = pass_frames_shown();
    *out = g_pass_counts;
}
