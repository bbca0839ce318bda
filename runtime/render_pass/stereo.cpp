#include "runtime/render_pass/stereo.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/timers.h"
#include "runtime/memory/memory.h"
#include "runtime/render_pass/eye_pass.h"
#include "runtime/render_pass/frame_trace.h"
#include "runtime/render_pass/gl_stereo.h"
#include "runtime/render_pass/stereo_shed_policy.h"

#include <algorithm>

static RenderStereoStats s_stereo;
static StereoShedPolicy s_shed;
static bool s_pair_busy;
static double s_mod_budget_ms; // 0 if no mod has set a budget
static u64 s_last_attempt_ns;

// Costs are only comparable between pairs with the same geometry.
static struct Geometry {
    u32 period;
    u16 w, h;
    bool operator==(const Geometry&) const = default;
} s_geometry; // all 0 before the first pair

int render_stereo_status() { return s_pair_busy ? int(PASS_BUSY) : transaction_status(PASS_EYE); }

// --- Time for a pair ---

static double environment_budget() {
    constexpr double LONGEST_MS = 1000;
    static const double s_ms = [] {
        const double ms = env_real("PSX_STEREO_SHED_BUDGET_MS", 0);
        return ms > 0 && ms < LONGEST_MS ? ms : 0;
    }();
    return s_ms;
}

static void choose_budget(u32 period) {
    constexpr double CYCLES_PER_MS = CYCLES_PER_SECOND / 1000.0, SHARE = 0.8;
    const struct {
        double ms;
        StereoBudgetSource source;
    } budgets[] = {{environment_budget(), STEREO_BUDGET_ENVIRONMENT},
                   {s_mod_budget_ms, STEREO_BUDGET_MOD},
                   {period * double(g_psx_vblank_cycles) / CYCLES_PER_MS * SHARE, STEREO_BUDGET_PERIOD}};
    const auto* chosen = std::find_if(std::begin(budgets), std::end(budgets) - 1, [](const auto& b) { return b.ms > 0; });
    s_stereo.budget_ms = chosen->ms;
    s_stereo.budget_source = chosen->source;
    stereo_shed_policy_set_budget(&s_shed, chosen->ms);
}

static void fit_policy(const RenderStereoRequest& r) {
    const Geometry geometry = {r.period, r.w, r.h};
    if (!(geometry == s_geometry)) {
        s_stereo.budget_resets += s_geometry.period != 0;
        stereo_shed_policy_reset(&s_shed);
        s_geometry = geometry;
    }
    choose_budget(r.period);
}

// Returns true if this pair has to be left out, because there is no time for it. Also updates the statistics.
static bool shed() {
    const u64 now = psx_host_mono_ms();
    const bool left_out = stereo_shed_policy_should_shed(&s_shed, now);
    if (left_out) {
        s_stereo.sheds++;
        s_stereo.undelivered++;
        s_stereo.streak = s_shed.streak;
        s_stereo.longest_streak = std::max(s_stereo.longest_streak, s_stereo.streak);
        s_stereo.streak_ms = stereo_shed_policy_streak_ms(&s_shed, now);
        psx_frame_trace_shed(u32(s_stereo.streak), s_stereo.streak_ms);
    } else if (s_stereo.shedding) {
        log_info("stereo shed streak ended after %llu skipped, %u ms", (unsigned long long)s_stereo.streak, s_stereo.streak_ms);
    }
    s_stereo.shedding = s_shed.shedding;
    return left_out;
}

void render_stereo_reset_budget() {
    stereo_shed_policy_reset(&s_shed);
    s_stereo.budget_resets++;
    s_geometry = {};
    s_mod_budget_ms = 0;
}

double render_stereo_set_budget_ms(double ms) { return s_mod_budget_ms = ms > 0 && ms < 1000 ? ms : 0; }

// --- Eyes ---

static bool is_in_vram(int x, int y, int w, int h) { return w && h && x + w <= VRAM_W && y + h <= VRAM_H; }

namespace {

// A moment of guest time. Both eyes must see the same moment, so the guest must not run between them.
struct Moment {
    u64 cycle = psx_get_cycle_count(), stores = g_guest_store_count;
    bool operator==(const Moment&) const = default;
};

struct EyeDrawing {
    RenderEyeCallback draw;
    void* user;
    u32 eye;
};

} // namespace

static i32 stereo_eye_draw(CPUState* ctx, void* drawing, u32) {
    const auto* d = static_cast<const EyeDrawing*>(drawing);
    return d->draw(ctx, d->user, d->eye);
}

static void note_eye(const EyePass& pass) {
    s_stereo.eye_cycles[pass.eye] = pass.cycle;
    s_stereo.eye_hashes[pass.eye] = pass.hash;
    s_stereo.eye_views[pass.eye] = pass.view;
    ++(pass.checkpoint_bytes ? s_stereo.checkpoints : s_stereo.checkpoints_reused);
    s_stereo.checkpoint_bytes += pass.checkpoint_bytes;
}

// Draws both eyes. Returns null on success, or the reason why there is no pair.
static const char* draw_pair(CPUState* ctx, const RenderStereoRequest& r, RenderEyeCallback draw, void* user) {
    const Moment start;
    const RenderPassRequest request = {sizeof request, 0, r.x, r.y, r.w, r.h};
    gl_renderer_stereo_stage_reset();
    for (u32 eye = 0; eye < 2; eye++) {
        s_stereo.eye = i32(eye);
        if (!(Moment() == start)) return "checkpoint_changed";
        EyeDrawing drawing = {draw, user, eye};
        EyePass pass = {};
        pass.eye = int(eye);
        pass.projective = true;
        const i32 good = render_eye(ctx, &request, stereo_eye_draw, &drawing, &pass);
        note_eye(pass);
        if (!good) return pass.failure;
    }
    const bool same = s_stereo.eye_cycles[0] == s_stereo.eye_cycles[1] && s_stereo.eye_hashes[0] == s_stereo.eye_hashes[1];
    if (!same) return "eye_checkpoint_mismatch";
    s_stereo.eye = -1;
    return gl_renderer_stereo_publish(s_stereo.attempts, start.cycle, s_stereo.eye_views) ? nullptr : "pair_publish";
}

// --- Pairs ---

static void note_pair(u64 cycle, u64 ns, const char* failure) {
    const u64 now = psx_host_mono_ms();
    s_stereo.last_ms = double(ns) / 1e6;
    if (failure) {
        s_stereo.last_failure = {s_stereo.attempts, s_stereo.last_pair, s_stereo.eye, failure};
        s_stereo.failed++;
        s_stereo.undelivered++;
        gl_renderer_stereo_stage_reset();
    } else {
        s_stereo.pairs++;
        s_stereo.last_pair = s_stereo.attempts;
        s_stereo.last_cycle = cycle;
    }
    stereo_shed_policy_note_pair(&s_shed, s_stereo.last_ms, now, !failure);
    s_stereo.average_ms = s_shed.average;
    s_stereo.pair_age_ms = stereo_shed_policy_pair_age_ms(&s_shed, now);
    psx_frame_trace_add(FRAME_TRACE_PAIR, ns);
}

static i32 refuse(const char* reason) {
    s_stereo.refused++;
    s_stereo.failure = reason;
    return 0;
}

static i32 attempt(CPUState* ctx, const RenderStereoRequest& r, RenderEyeCallback draw, void* user) {
    fit_policy(r);
    if (shed()) return 0;
    const u64 start = monotonic_ns(), cycle = psx_get_cycle_count();
    s_pair_busy = true;
    s_stereo.failure = draw_pair(ctx, r, draw, user);
    s_pair_busy = false;
    note_pair(cycle, monotonic_ns() - start, s_stereo.failure);
    return !s_stereo.failure;
}

i32 render_stereo_pair(CPUState* ctx, const RenderStereoRequest* request, RenderEyeCallback draw, void* user) {
    constexpr u32 LONGEST_PERIOD = 8;
    if (s_pair_busy) return 0;
    s_stereo.attempts++;
    s_stereo.eye = -1;
    s_stereo.failure = nullptr;
    const bool valid = ctx && draw && request && request->size >= sizeof *request && request->period >= 1 &&
                       request->period <= LONGEST_PERIOD && is_in_vram(request->x, request->y, request->w, request->h);
    if (!valid) return refuse("arguments");
    if (transaction_status(PASS_EYE) != PASS_READY) return refuse("status");
    psx_frame_trace_open(s_stereo.attempts);
    const u64 now = monotonic_ns();
    if (s_last_attempt_ns) psx_frame_trace_add(FRAME_TRACE_BETWEEN, now - s_last_attempt_ns);
    s_last_attempt_ns = now;
    const i32 shown = attempt(ctx, *request, draw, user);
    psx_frame_trace_pair(s_stereo.last_pair, s_stereo.failure ? s_stereo.eye : -1);
    psx_frame_trace_commit(shown, s_stereo.failure);
    return shown;
}

i32 render_stereo_capture(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback draw, void* left_user,
                          void* right_user, void* to, u32 to_bytes) {
    constexpr u32 PIXEL_PAIR = 8;
    if (s_pair_busy || !ctx || !request || !draw || !to || request->size < sizeof *request) return 0;
    const RenderPassRequest& r = *request;
    if (!is_in_vram(r.x, r.y, r.w, r.h) || to_bytes < r.w * r.h * PIXEL_PAIR) return 0;
    if (transaction_status(PASS_EYE) != PASS_READY) return 0;
    s_pair_busy = true;
    gl_renderer_stereo_stage_reset();
    EyePass left = {}, right = {};
    right.eye = 1;
    const bool drawn = render_eye(ctx, request, draw, left_user, &left) && render_eye(ctx, request, draw, right_user, &right);
    const i32 good = drawn && gl_renderer_stereo_stage_readback_pair(r.w, r.h, to);
    gl_renderer_stereo_stage_reset();
    s_pair_busy = false;
    return good;
}

void render_stereo_get_stats(RenderStereoStats* out) {
    if (out) *out = s_stereo;
}

int render_stereo_set_presentation(u32 mode) { return gl_renderer_stereo_set_presentation(mode); }

void render_stereo_reset_session() {
    s_stereo = {};
    s_stereo.eye = -1;
    s_pair_busy = false;
    s_shed = {};
    stereo_shed_policy_configure_from_env(&s_shed);
    s_geometry = {};
    s_last_attempt_ns = 0;
    gl_renderer_stereo_reset();
}
