// Shows more pictures than the guest draws. Each of the guest's frames is kept, and is blended with the previous one for as
// long as it is shown.
#include "runtime/present/gl_present_local.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/present/interpolation.h"

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <string>
#include <utility>

constexpr u64 NS_PER_SECOND = 1000000000;

static std::atomic<bool> s_on, s_suspended;
static bool s_waited; // true if the last picture was shown until the guest's next frame was due
static struct {
    double source_hz, target_hz;
    int kind;
    bool follows_flips;
} s_config;

// State that is reset whenever a picture doesn't continue the previous one.
struct Blending {
    int held; // number of frames that are kept, 0 to 2
    int current;
    CapturedFrame last;
    FrameFlipTracker flips;
    BlendPhase phase;
    FrameInterpolationSchedule schedule;
};
static Blending s_blending;
static GlTarget s_frames[2];
static InterpolationCounts s_counts;

const BetweenPictures* g_between_pictures;

bool interpolation_runs() { return s_on && !s_suspended; }
void interpolation_reset() {
    s_blending = {};
    if (g_between_pictures) g_between_pictures->reset();
}
int gl_renderer_interpolation_owns_cadence() { return std::exchange(s_waited, false); }

// --- Settings ---

void gl_renderer_set_interpolation(bool on, double host_hz, double target_hz, double guest_hz, int kind) {
    gl_enter("set_interpolation");
    const double target = std::max(target_hz > 0 ? target_hz : host_hz, guest_hz);
    s_on = on && guest_hz >= 1 && target <= 1000;
    s_config.source_hz = guest_hz;
    s_config.target_hz = target;
    s_config.kind = kind;
    interpolation_reset();
    static constexpr const char* KINDS[] = {"linear blend", "change-adaptive blend",
                                            "hold, in-between frames from render passes"};
    if (s_on)
        log_info("GL temporal frame blending enabled: %.1f presents/s from %.3f guest frames/s (%s; no motion vectors)", target,
                 guest_hz, KINDS[std::clamp(kind, 0, 2)]);
    else
        log_info("GL temporal frame blending disabled (host %.1f Hz)", host_hz);
}

void gl_renderer_set_interpolation_blend(int kind) {
    gl_enter("set_interpolation_blend");
    s_config.kind = kind;
}

void gl_renderer_set_interpolation_suspended(bool on) {
    if (s_suspended == on) return;
    if (s_on) gl_enter("set_interpolation_suspended");
    s_suspended = on;
    if (!s_on) return;
    interpolation_reset();
}

void gl_renderer_set_interpolation_source(int source) {
    gl_enter("set_interpolation_source");
    if (s_config.follows_flips == (source == 1)) return;
    s_config.follows_flips = source == 1;
    interpolation_reset();
    if (s_on && source == 1) log_info("GL temporal blending follows guest frame flips (flip-aware source)");
}

InterpolationCounts gl_renderer_interpolation_counts() {
    gl_enter("interpolation_diag");
    InterpolationCounts counts = s_counts;
    counts.cadence = int(s_blending.flips.cadence);
    counts.on = s_on;
    counts.suspended = s_suspended;
    counts.follows_flips = s_config.follows_flips;
    counts.held = s_blending.held;
    counts.source_hz = s_config.source_hz;
    counts.target_hz = s_config.target_hz;
    return counts;
}

// --- Keeping frames ---

static WindowSize size_to_keep(const CapturedFrame& f) {
    const WindowSize full = {f.w * g_gl.out_scale, f.h * g_gl.out_scale};
    if (!g_gl.hiw) return full;
    // Surfaces may be far larger than the window. Frames are then kept at the size at which they are shown.
    const WindowRect fit = fit_window_picture(f.is_43, f.part);
    return i64{fit.w} * fit.h < i64{full.w} * full.h ? WindowSize{fit.w, fit.h} : full;
}

static bool is_new(const CapturedFrame& f) {
    const CapturedFrame& last = s_blending.last;
    return !s_blending.held || f.dirty || f.shown.x0 != last.shown.x0 || f.shown.y0 != last.shown.y0 || f.w != last.w ||
           f.h != last.h || f.path != last.path || f.is_43 != last.is_43;
}

static void keep(const CapturedFrame& f) {
    const WindowSize size = size_to_keep(f);
    const int next = s_blending.held ? 1 - s_blending.current : 0;
    const GlTarget& other = s_frames[1 - next];
    if (s_blending.held && (other.w != size.w || other.h != size.h)) s_blending.held = 0;
    GlTarget& target = s_frames[next];
    fit_target(target, size.w, size.h);

    const int scale = g_gl.out_scale;
    const bool same_size = size.w == f.w * scale && size.h == f.h * scale;
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, f.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, target.fbo);
    p_glBlitFramebuffer(f.x * scale, f.y * scale, (f.x + f.w) * scale, (f.y + f.h) * scale, 0, 0, size.w, size.h,
                        GL_COLOR_BUFFER_BIT, same_size || !f.linear ? GL_NEAREST : GL_LINEAR);
    s_blending.current = next;
    s_blending.held = std::min(s_blending.held + 1, 2);
    s_counts.captures++;
}

// --- Blending ---

static const char BLEND_FRAGMENT[] = R"(
in vec2 v_uv;
out vec4 o;
uniform sampler2D u_before, u_now;
uniform float u_part;  // 1: only now
uniform int u_adaptive;
uniform float u_gain;
void main() {
    vec3 before = textureLod(u_before, v_uv, 0.0).rgb, now = textureLod(u_now, v_uv, 0.0).rgb;
    vec3 change = abs(before - now);
    // Where the frames differ much, the closer frame looks better than a blend.
    float much = u_adaptive == 0 ? 0.0 : smoothstep(0.08, 0.20, max(change.r, max(change.g, change.b)));
    o = vec4(finished(mix(before, now, mix(u_part, step(0.5, u_part), much)) * u_gain, v_uv.y), 1.0);
}
)";

struct BlendProgram {
    GLuint program;
    GLint uv_rect, before, now, part, adaptive, gain;
    FinishUniforms finish;
};
static BlendProgram s_blend;

static bool build_blend_program() {
    if (s_blend.program) return true;
    const std::string fragment = std::string("#version 330\n") + GLSL_FINISH + BLEND_FRAGMENT;
    const GLuint program = build_program(PRESENT_VERTEX, fragment.c_str());
    const auto find = [=](const char* name) { return p_glGetUniformLocation(program, name); };
    if (program)
        s_blend = {program,        find("u_uv_rect"),  find("u_before"), find("u_now"),
                   find("u_part"), find("u_adaptive"), find("u_gain"),   find_finish_uniforms(program)};
    return program != 0;
}

static void bind_frame(int unit, const GlTarget& frame, bool linear) {
    p_glActiveTexture(GL_TEXTURE0 + GLenum(unit));
    p_glBindTexture(GL_TEXTURE_2D, frame.tex);
    const GLint filter = linear ? GL_LINEAR : GL_NEAREST;
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
}

void interpolation_show(const GlTarget& before, const GlTarget& now, double part) {
    if (!build_blend_program()) return;
    const u64 start = monotonic_ns(), swaps = g_host_ledger.swap_ns;
    const CapturedFrame& f = s_blending.last;
    const WindowRect fit = begin_picture(f.is_43, f.part);
    bind_window();
    p_glViewport(fit.x, fit.y, fit.w, fit.h);
    bind_frame(1, now, f.linear);
    bind_frame(0, before, f.linear);
    p_glUseProgram(s_blend.program);
    p_glUniform4f(s_blend.uv_rect, 0, 0, 1, 1);
    p_glUniform1i(s_blend.before, 0);
    p_glUniform1i(s_blend.now, 1);
    p_glUniform1f(s_blend.part, float(part));
    p_glUniform1i(s_blend.adaptive, s_config.kind == BLEND_ADAPTIVE);
    p_glUniform1f(s_blend.gain, vram_gain());
    set_finish(s_blend.finish, float(f.h), f.h, fit.h, true);
    draw_whole_viewport();
    finish_picture(PATH_BLEND, vram_rect(0, 0, now.w, now.h), fit);
    s_counts.shown++;
    ledger_add(g_host_ledger.interp_presents, 1);
    ledger_add(g_host_ledger.interp_ns, monotonic_ns() - start - (g_host_ledger.swap_ns - swaps));
}

static void show_blend(double part) {
    if (!s_blending.held) return;
    const GlTarget& now = s_frames[s_blending.current];
    interpolation_show(s_blending.held == 2 ? s_frames[1 - s_blending.current] : now, now, part);
}

u32 interpolation_catch_up() {
    FrameInterpolationSchedule& schedule = s_blending.schedule;
    const u64 limit = frame_interpolation_schedule_end(schedule) + u64(NS_PER_SECOND / std::max(s_config.source_hz, 1.0));
    u32 shown = 0;
    u64 due;
    while (interpolation_runs() && g_between_pictures &&
           frame_interpolation_schedule_due(schedule, monotonic_ns(), limit, &due) && g_between_pictures->show(due)) {
        frame_interpolation_schedule_consume(schedule);
        shown++;
    }
    return shown;
}

bool interpolation_holds() { return s_config.kind == BLEND_HOLD; }

InterpolationNow interpolation_now() {
    const GlTarget& kept = s_frames[s_blending.current];
    return {interpolation_runs() && s_config.follows_flips,
            s_blending.held > 0,
            s_blending.last,
            kept.w,
            kept.h,
            s_config.source_hz,
            s_blending.schedule};
}

// --- While the guest's frame lasts ---

static void wait_until(u64 moment) {
    const u64 start = monotonic_ns();
    wait_until_ns(moment);
    ledger_add(g_host_ledger.wait_ns, monotonic_ns() - start);
}

static void report_cadence() {
    static const bool s_wanted = env_on("PSX_GL_INTERP_DIAG");
    if (!s_wanted) return;
    static u64 s_since = monotonic_ns();
    static InterpolationCounts s_before = s_counts;
    const double seconds = double(monotonic_ns() - s_since) / NS_PER_SECOND;
    if (seconds < 5) return;
    log_info("GL temporal-blend cadence: %.2f captures/s, %.2f presents/s",
             double(s_counts.captures - s_before.captures) / seconds, double(s_counts.shown - s_before.shown) / seconds);
    s_since = monotonic_ns();
    s_before = s_counts;
}

void interpolation_present(const CapturedFrame& frame) {
    const bool fresh = !s_config.follows_flips || is_new(frame);
    if (s_config.follows_flips) frame_flip_tracker_vblank(s_blending.flips, fresh, &s_blending.phase);
    if (fresh)
        keep(frame);
    else
        s_counts.repeats++;
    s_blending.last = frame;

    FrameInterpolationSchedule& schedule = s_blending.schedule;
    if (!frame_interpolation_schedule_begin(schedule, monotonic_ns(), NS_PER_SECOND, s_config.source_hz, s_config.target_hz,
                                            s_blending.phase))
        return;
    if (g_between_pictures) g_between_pictures->begin(frame, fresh);
    u64 due;
    double part;
    while (frame_interpolation_schedule_next(schedule, monotonic_ns(), &due, &part)) {
        wait_until(due);
        if (g_between_pictures && g_between_pictures->show(due)) continue;
        show_blend(s_config.kind == BLEND_HOLD ? 1 : part);
    }
    wait_until(frame_interpolation_schedule_end(schedule));
    s_waited = true;
    report_cadence();
}

void interpolation_end() {
    for (GlTarget& frame : s_frames) free_target(frame);
    if (s_blend.program) p_glDeleteProgram(s_blend.program);
    s_blend = {};
    s_on = s_suspended = s_waited = false;
    interpolation_reset();
    if (g_between_pictures) g_between_pictures->end();
}
