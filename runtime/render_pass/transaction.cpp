#include "runtime/render_pass/render_pass.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/jump.h"
#include "runtime/core/cycle_windows.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/gpu/precise.h"
#include "runtime/memory/memory.h"
#include "runtime/netplay/netplay.h"
#include "runtime/render_pass/accesses.h"
#include "runtime/render_pass/checkpoint.h"
#include "runtime/render_pass/eye_pass.h"
#include "runtime/render_pass/frame_trace.h"
#include "runtime/render_pass/gl_passes.h"
#include "runtime/render_pass/gl_stereo.h"
#include "runtime/render_pass/phases.h"
#include "runtime/render_pass/stereo.h"
#include "runtime/state/rewind.h"
#include "runtime/state/self_check.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/cadence.h"

#include <algorithm>

using ull = unsigned long long;

static RenderPassStats s_stats;
static RenderPassAttempt s_attempt;

static struct {
    u64 serial;
    u32 period;
    bool opens; // the next pass is the first one of this plan
} s_plan;

// The machine's position after it was last restored. As long as the machine hasn't moved on, the checkpoint can be used again.
static struct Restored {
    u64 plan, cycle, stores;
    bool operator==(const Restored&) const = default;
} s_restored;
static bool s_is_restored;
// The second eye of a pair uses the first eye's checkpoint again, unless PSX_STEREO_BASELINE=0 is set.
static bool s_eye_kept, s_may_reuse_eye;
static Restored current_position() { return {s_plan.serial, psx_get_cycle_count(), g_guest_store_count}; }

// --- Leaving a pass from the inside ---

static CPUState* s_cpu; // the processor that runs a pass, or null if no pass runs
static JumpPoint s_abort;
static const char* s_fault; // why the pass was left early
static u64 s_restore_ns;    // how long restoring the machine took

static void log_place(const char* what) {
    static int s_said;
    if (s_said++ < 4)
        log_info("render pass %s pc=0x%08X function=0x%08X ra=0x%08X last_store=0x%08X", what, s_cpu->pc,
                 g_guest_place.function, s_cpu->gpr[31], g_debug_last_store_pc);
}

static void leave(const char* fault) {
    if (!s_cpu) return;
    s_fault = fault;
    jump_to(s_abort);
}

static void watchdog_overrun() {
    s_stats.overruns++;
    log_place("watchdog");
    leave("guest-cycle watchdog");
}

static void refused_read() {
    log_place("device read");
    leave("read from an uncheckpointed device");
}

void render_pass_before_escape() { leave("the guest left the pass"); }

static u64 watchdog_budget() {
    static const u64 s_budget = [] {
        constexpr int USUAL = 8000000, LEAST = 1000;
        const int cycles = env_number("PSX_RENDER_PASS_WATCHDOG", USUAL);
        if (cycles < LEAST || cycles >= USUAL) return u64(USUAL);
        log_info("render pass watchdog lowered to %llu guest cycles (PSX_RENDER_PASS_WATCHDOG)", ull(cycles));
        return u64(cycles);
    }();
    return s_budget;
}

// --- Whether one may run ---

static bool s_netplay_allowed;
void render_pass_allow_netplay(bool on) { s_netplay_allowed = on; }

static int renderer_status(int kind) {
    switch (kind) {
    case PASS_EYE: return gl_renderer_stereo_unavailable();
    case PASS_LOCAL_VIEW: return gl_renderer_local_view_unavailable();
    default: return gl_renderer_pass_unavailable();
    }
}

int transaction_status(int kind) {
    if (s_stats.disabled) return PASS_DISABLED;
    if (kind == PASS_LOCAL_VIEW ? !psx_netplay_active() : psx_netplay_active() && !s_netplay_allowed) return PASS_WRONG_MODE;
    if (psx_netplay_is_resimulating() || psx_selfcheck_resim_active() || psx_rewind_is_open()) return PASS_WRONG_MODE;
    if (g_is_fast_forwarded || (kind == PASS_LOCAL_VIEW && psx_netplay_local_view_shed())) return PASS_FAST_FORWARD;
    if (const int status = renderer_status(kind)) return status;
    const bool busy = s_cpu || g_psx_guest_time_frozen || psx_get_in_exception() || dma_gpu_linked_list_active();
    return busy ? PASS_BUSY : PASS_READY;
}

void render_pass_note_plan(u32 period, u32 phases, u32 candidates) {
    s_plan.opens = phases != 0;
    s_stats.candidates += candidates;
    s_stats.phases += phases;
    s_stats.plans += phases != 0;
    s_stats.empty_plans += !phases && candidates;
    if (!phases) return;
    s_plan.serial++;
    s_plan.period = period;
}

u32 render_pass_choose_phases(u32 period, u32 offset, u32* phases, u32 capacity) {
    constexpr u32 MOST_FRAMES = 8;
    u32 candidates = 0, count = 0;
    const bool valid = phases && capacity && period >= 1 && period <= MOST_FRAMES && offset <= MOST_FRAMES;
    if (valid && transaction_status(PASS_PICTURE) == PASS_READY)
        count = gl_renderer_pass_plan(period, offset, phases, capacity, &candidates);
    render_pass_note_plan(period, count, candidates);
    return count;
}

void render_pass_set_flip_shown(bool on) { gl_renderer_pass_set_flip_shown(on); }

// --- Faults ---

static void note_fault() {
    constexpr u64 TOO_MANY = 8;
    if (s_stats.faults++ < 4)
        log_info("render pass rolled back (%s%s%s)", s_fault, *s_stats.last_abort ? "; restored skipped exits: " : "",
                 s_stats.last_abort);
    if (s_stats.faults < TOO_MANY || s_stats.disabled) return;
    s_stats.disabled = true;
    log_info("render passes disabled for this session after %llu faults", ull(TOO_MANY));
}

static i32 fail(u64& count, const char* reason, int status) {
    count++;
    s_attempt.reason = reason;
    s_attempt.status = status;
    s_stats.last_failure = s_attempt;
    return 0;
}

// --- One pass ---

static bool s_local_view;
bool render_local_view_runs() { return s_local_view; }
static void set_local_view(bool on) {
    s_local_view = on;
    gpu_ws_set_local_view_scope(on);
}

// Runs the callback while guest time is stopped. Returns false if it didn't draw a picture.
static bool run(CPUState* ctx, const RenderPassRequest& request, RenderPassCallback callback, void* user, EyePass* eye) {
    static PsxCycleWindowSave s_time;
    static bool s_good;
    const u64 cycle = psx_get_cycle_count();
    s_good = false;
    s_fault = nullptr;
    s_stats.last_abort = "";
    psx_cycle_freeze_begin(&s_time, watchdog_budget(), watchdog_overrun);
    render_pass_guard_memory(refused_read);
    s_cpu = ctx;
    if (!jump_set(s_abort)) {
        s_good = callback(ctx, user, request.phase) != 0;
        s_stats.declined += !s_good;
    } else {
        s_stats.last_abort = checkpoint_describe_abort();
    }
    s_cpu = nullptr;
    render_pass_unguard_memory();
    if (eye) gte_render_view_get(&eye->view);
    gpu_render_projective_end();
    s_stats.last_cycles = psx_get_cycle_count() - cycle;
    const u64 ran = monotonic_ns();
    checkpoint_restore(ctx);
    psx_cycle_freeze_end(&s_time);
    s_restore_ns = monotonic_ns() - ran;
    return s_good;
}

static bool verify(u64 before, const CPUState* ctx) {
    const u64 now = state_hash(ctx);
    s_stats.verified++;
    if (now == before) return true;
    if (s_stats.mismatches++ < 8) log_info("RENDER PASS VERIFY mismatch (state %016llx -> %016llx)", ull(before), ull(now));
    return false;
}

static void average(double& ms, u64 ns) {
    const double sample = double(ns) / 1e6;
    ms = ms > 0 ? 0.9 * ms + 0.1 * sample : sample;
}

static bool is_valid(const CPUState* ctx, const RenderPassRequest* request, RenderPassCallback callback, bool has_phase) {
    return request && request->size >= sizeof *request && ctx && callback && request->w && request->h &&
           (!has_phase || (request->phase >= 1 && request->phase <= 65535));
}

// Records how long each part of a pass took, and returns the total. The stages of the right eye follow those of the left one.
static u64 note_times(u64 begin_ns, u64 guest_ns, u64 end_ns, int eye) {
    const u64 all = begin_ns + guest_ns + s_restore_ns + end_ns;
    const struct {
        double& ms;
        u64 ns;
        FrameTraceStage stage;
    } parts[] = {{s_stats.checkpoint_ms, begin_ns, FRAME_TRACE_BEGIN},
                 {s_stats.run_ms, guest_ns, FRAME_TRACE_GUEST},
                 {s_stats.restore_ms, s_restore_ns, FRAME_TRACE_RESTORE},
                 {s_stats.end_ms, end_ns, FRAME_TRACE_END}};
    for (const auto& part : parts) {
        average(part.ms, part.ns);
        psx_frame_trace_add(part.stage + u32(eye) * FRAME_TRACE_EYE_STAGES, part.ns);
    }
    average(s_stats.average_ms, all);
    s_stats.last_ms = double(all) / 1e6;
    return all;
}

// --- What the renderer does for each kind ---

static int begin_drawing(const RenderPassRequest& r, RenderPassKind kind, bool restored) {
    if (kind == PASS_LOCAL_VIEW) return gl_renderer_local_view_begin(r.x, r.y, r.w, r.h);
    if (kind == PASS_EYE) return gl_renderer_stereo_begin(r.x, r.y, r.w, r.h, restored);
    return gl_renderer_pass_begin(r.x, r.y, r.w, r.h, s_plan.opens, s_plan.period, restored);
}

static bool end_drawing(u32 phase, RenderPassKind kind, EyePass* eye, bool good) {
    if (kind == PASS_LOCAL_VIEW) return gl_renderer_local_view_end(good);
    if (!eye)
        gl_renderer_pass_end(phase, good);
    else if (!gl_renderer_stereo_end(eye->eye, good))
        eye->failure = "eye_capture", good = false;
    return good;
}

// Saves the machine. Returns null on success, or the reason why the pass can't run after all.
static const char* keep_machine(CPUState* ctx, EyePass* eye, bool kept, u64 hash) {
    if (const char* missing = checkpoint_take(ctx, kept)) return missing;
    if (!eye) return nullptr;
    eye->cycle = psx_get_cycle_count();
    eye->hash = hash;
    eye->checkpoint_bytes = kept ? 0 : g_psx_ram_size;
    if (!eye->projective || gpu_render_projective_begin()) return nullptr;
    checkpoint_restore(ctx);
    return "projective_pgxp";
}

static i32 attempt(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback callback, void* user, EyePass* eye,
                   RenderPassKind kind) {
    s_attempt = {nullptr, PASS_READY, {}, psx_get_cycle_count(), s_stats.attempts, s_plan.serial};
    s_fault = nullptr;
    const bool valid = is_valid(ctx, request, callback, kind == PASS_PICTURE);
    if (valid) s_attempt.request = *request;
    if (kind == PASS_LOCAL_VIEW) s_attempt.request.phase = 0;
    const int status = transaction_status(kind);
    if (!valid) return fail(s_stats.bad_arguments, "arguments", status);
    if (status != PASS_READY) return fail(s_stats.refused, "status", status);

    const u64 start = monotonic_ns();
    const RenderPassRequest& r = s_attempt.request;
    const bool opens = eye ? eye->eye == 0 : s_plan.opens;
    const bool restored = s_is_restored && s_restored == current_position() && !opens;
    const bool kept = eye && restored && s_eye_kept;
    const u64 hash = render_pass_verification_enabled() ? state_hash(ctx) : 0;
    if (!begin_drawing(r, kind, restored)) {
        PassBeginDiag diag;
        gl_renderer_pass_begin_diag(&diag);
        return fail(s_stats.not_begun, diag.reason, diag.status);
    }
    if (kind == PASS_PICTURE) s_plan.opens = false;
    const u32 leaks_before = gl_renderer_pass_leaks();
    if (const char* missing = keep_machine(ctx, eye, kept, hash)) {
        end_drawing(0, kind, eye, false);
        return fail(s_stats.no_checkpoint, missing, PASS_READY);
    }
    const u64 begun = monotonic_ns();
    set_local_view(kind == PASS_LOCAL_VIEW);
    bool good = run(ctx, r, callback, user, eye);
    set_local_view(false);
    const u64 ran = monotonic_ns();
    const u32 leaks = gl_renderer_pass_leaks() - leaks_before;
    if (leaks) {
        s_stats.vram_leaks += leaks;
        if (!s_fault) s_fault = "VRAM write outside the pass rect";
        good = false;
    }
    good = end_drawing(r.phase, kind, eye, good);
    const u64 ended = monotonic_ns();
    psx_frame_trace_guest(eye ? eye->eye : 0, s_stats.last_cycles, leaks, kept);
    s_restored = current_position();
    s_is_restored = kind != PASS_LOCAL_VIEW || !good;
    s_eye_kept = eye && good && s_may_reuse_eye;
    if (render_pass_verification_enabled() && !verify(hash, ctx) && eye) {
        if (kept) s_may_reuse_eye = false;
        s_eye_kept = good = false;
        eye->failure = "restore_verify";
    }

    const u64 cost = note_times(begun - start, ran - begun - s_restore_ns, ended - ran, eye ? eye->eye : 0);
    s_stats.commits += good;
    if (good && kind == PASS_LOCAL_VIEW) psx_netplay_local_view_clear();
    if (s_fault) note_fault();
    if (kind != PASS_PICTURE) return good;
    gl_renderer_pass_note_cost(cost);
    gl_renderer_pass_service_presents();
    return good;
}

static i32 traced_attempt(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback callback, void* user,
                          RenderPassKind kind) {
    psx_frame_trace_open(++s_stats.attempts);
    const i32 good = attempt(ctx, request, callback, user, nullptr, kind);
    psx_frame_trace_commit(good, s_attempt.reason ? s_attempt.reason : s_fault);
    return good;
}

i32 render_transaction(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback callback, void* user) {
    return traced_attempt(ctx, request, callback, user, PASS_PICTURE);
}
i32 render_local_view(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback callback, void* user) {
    const i32 good = traced_attempt(ctx, request, callback, user, PASS_LOCAL_VIEW);
    s_stats.local_attempts++;
    s_stats.local_views += good != 0;
    return good;
}

i32 render_eye(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback draw, void* user, EyePass* eye) {
    s_stats.attempts++;
    eye->failure = nullptr;
    const i32 good = attempt(ctx, request, draw, user, eye, PASS_EYE);
    if (!good && !eye->failure) eye->failure = s_fault ? "eye_abort" : "eye_refused_or_discarded";
    return good;
}

// --- Reports ---

void render_pass_get_stats(RenderPassStats* out) {
    if (!out) return;
    *out = s_stats;
    out->refused_reads = g_render_pass_refused_read.count;
}

void render_pass_count_span(bool good) { ++(good ? s_stats.spans_run : s_stats.spans_failed); }

int render_pass_verification_enabled() {
    static const int s_enabled = env_on("PSX_RENDER_PASS_VERIFY");
    return s_enabled;
}

void render_pass_reset_session() {
    s_netplay_allowed = false;
    s_stats = {};
    s_stats.last_abort = "";
    s_attempt = {};
    s_plan.opens = s_is_restored = s_eye_kept = false;
    s_may_reuse_eye = env_on("PSX_STEREO_BASELINE", true);
    psx_mod_set_render_projective(0);
    render_stereo_reset_session();
    std::fill_n(g_render_pass_dropped_writes, int(DROP_CLASSES), 0);
    g_render_pass_refused_read = {};
    psx_frame_trace_reset();
    gl_renderer_pass_set_flip_shown(0);
}
