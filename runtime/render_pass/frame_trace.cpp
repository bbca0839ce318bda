#include "runtime/render_pass/frame_trace.h"

#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/opengl/gl_renderer.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>

Ring<FrameTraceRecord> g_frame_trace;

struct DrawnTotals {
    u64 prims, tex_prims, pixels;
};
static DrawnTotals drawn_totals() {
    DrawnTotals totals;
    GlUploadCosts uploads;
    gl_renderer_scene_prim_counts(&totals.prims, &totals.tex_prims);
    gl_renderer_runtime_diag(&uploads);
    totals.pixels = uploads.pixels;
    return totals;
}

// The attempt that is being recorded.
static struct {
    bool is_open;
    FrameTraceRecord record;
    u64 began_ns[FRAME_TRACE_STAGES]; // 0 if the stage isn't being timed
    DrawnTotals before, before_eye;
} s_now;
static u64 s_last_picture_ms; // 0 if there was no picture yet
static u64 s_untimed;

// --- Names ---

const char* psx_frame_trace_stage_name(u32 stage) {
    static const char* const NAMES[FRAME_TRACE_STAGES] = {
        "guest_sim",     "pair_total",    "eye_begin_l",  "eye_guest_l",   "eye_end_l",     "eye_restore_l",
        "eye_begin_r",   "eye_guest_r",   "eye_end_r",    "eye_restore_r", "xr_wait_frame", "xr_begin_frame",
        "xr_acquire",    "xr_wait_image", "xr_copy",      "xr_release",    "xr_end_frame",  "pose_age",
        "hud_capture",   "hud_draw",      "hud_readback", "game_env",      "game_world",    "game_text",
        "game_traverse", "game_icon",     "game_submit",  "game_laser",    "game_select"};
    return stage < FRAME_TRACE_STAGES ? NAMES[stage] : "?";
}

std::string psx_frame_trace_flag_names(u32 flags) {
    static const struct {
        u32 flag;
        const char* name;
    } NAMES[] = {{FRAME_TRACE_PUBLISHED, "published"},   {FRAME_TRACE_STALE, "stale"}, {FRAME_TRACE_SHED, "shed"},
                 {FRAME_TRACE_FAILED, "failed"},         {FRAME_TRACE_SCENE, "scene"}, {FRAME_TRACE_UNTIMED, "no_telemetry"},
                 {FRAME_TRACE_REUSED, "baseline_reused"}};
    std::string names;
    for (const auto& n : NAMES) {
        if (!(flags & n.flag)) continue;
        if (!names.empty()) names += '|';
        names += n.name;
    }
    return names;
}

// --- Start ---

static u32 wanted_capacity() {
    constexpr u32 LEAST = 64, MOST = 4096, USUAL = 2048;
    const u32 wanted = u32(env_number("PSX_FRAME_TRACE_CAP", USUAL, 0, MOST));
    return std::bit_ceil(wanted < LEAST ? USUAL : wanted);
}

void psx_frame_trace_reset() {
    s_now.is_open = false;
    s_last_picture_ms = s_untimed = 0;
    g_frame_trace.disarm();
    if (env_on("PSX_FRAME_TRACE")) g_frame_trace.arm(wanted_capacity());
}

// --- An attempt ---

void psx_frame_trace_open(u64 attempt) {
    if (!g_frame_trace.armed()) return;
    s_now = {};
    s_now.is_open = true;
    FrameTraceRecord& r = s_now.record;
    r.open_ms = psx_host_mono_ms();
    r.guest_frame = interrupts_vblank_count();
    r.guest_cycle = psx_get_cycle_count();
    r.attempt = attempt;
    r.failed_eye = -1;
    s_now.before = s_now.before_eye = drawn_totals();
}

static u32 saturated(u64 value) { return u32(std::min<u64>(value, ~0u)); }

void psx_frame_trace_add(u32 stage, u64 ns) {
    if (!s_now.is_open || stage >= FRAME_TRACE_STAGES) return;
    u32& us = s_now.record.stages_us[stage];
    us = saturated(us + ns / 1000);
}

void psx_frame_trace_guest(int eye, u64 cycles, u32 vram_leaks, bool reused) {
    if (!s_now.is_open) return;
    FrameTraceRecord& r = s_now.record;
    const DrawnTotals now = drawn_totals();
    r.eyes[eye] = {saturated(cycles), saturated(now.prims - s_now.before_eye.prims),
                   saturated(now.tex_prims - s_now.before_eye.tex_prims)};
    s_now.before_eye = now;
    r.vram_leaks += vram_leaks;
    if (reused) r.flags |= FRAME_TRACE_REUSED;
}

void psx_frame_trace_shed(u32 streak, u32 ms) {
    s_now.record.shed = streak;
    s_now.record.shed_ms = ms;
    s_now.record.flags |= FRAME_TRACE_SHED;
}

void psx_frame_trace_pair(u64 pair, int failed_eye) {
    s_now.record.pair = pair;
    s_now.record.failed_eye = failed_eye;
}

u64 psx_frame_trace_untimed() { return s_untimed; }

void psx_frame_trace_commit(bool good, const char* failure) {
    if (!s_now.is_open) return;
    s_now.is_open = false;
    FrameTraceRecord& r = s_now.record;
    r.tex_bytes = (drawn_totals().pixels - s_now.before.pixels) * sizeof(u16);
    if (!(r.flags & FRAME_TRACE_SHED) && std::ranges::count(r.stages_us, 0u) == FRAME_TRACE_STAGES) {
        r.flags |= FRAME_TRACE_UNTIMED;
        s_untimed++;
    }
    r.flags |= good ? FRAME_TRACE_PUBLISHED : FRAME_TRACE_STALE;
    if (!good && failure) {
        r.flags |= FRAME_TRACE_FAILED;
        snprintf(r.failure, sizeof r.failure, "%s", failure);
    }
    if (good) s_last_picture_ms = r.open_ms;
    r.pair_age_ms = s_last_picture_ms ? r.open_ms - s_last_picture_ms : 0;
    g_frame_trace.push(r);
}

// --- Plugins ---

bool psx_frame_trace_note(const char* text) {
    if (!s_now.is_open || !text) return false;
    snprintf(s_now.record.note, sizeof s_now.record.note, "%s", text);
    s_now.record.flags |= FRAME_TRACE_SCENE;
    return true;
}

bool psx_frame_trace_stage_begin(u32 stage) {
    if (!s_now.is_open || stage >= FRAME_TRACE_STAGES) return false;
    s_now.began_ns[stage] = monotonic_ns();
    return true;
}

bool psx_frame_trace_stage_end(u32 stage) {
    if (!s_now.is_open || stage >= FRAME_TRACE_STAGES || !s_now.began_ns[stage]) return false;
    psx_frame_trace_add(stage, monotonic_ns() - s_now.began_ns[stage]);
    s_now.began_ns[stage] = 0;
    return true;
}
