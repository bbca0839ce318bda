// Runs the renderer on a thread of its own.
#include "runtime/opengl/gl_thread.h"

#include "runtime/core/traps.h"
#include "runtime/gpu/gpu.h"
#include "runtime/netplay/netplay.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/present/gl_present.h"
#include "runtime/render/render_thread.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <utility>

ReplayedPresents g_presents;

bool on_render_thread() { return g_gl.rth_on && rt_on_render_thread(); }

void gl_enter(const char* reason) {
    if (g_gl.rth_on && !rt_on_render_thread() && !rt_held()) rt_acquire(reason);
}

void gl_renderer_render_thread_sync(const char* name) { gl_enter(name); }
int gl_renderer_render_thread_active() { return g_gl.rth_on; }

// --- Reading for a moment ---

static int s_reads; // number of short reads in this frame
static std::atomic<bool> s_only_reading;
static bool eligible();

ContextToRead::ContextToRead(const char* reason) {
    constexpr int SHORT_READS = 4;
    returns_ = g_gl.rth_on && !rt_on_render_thread() && !rt_held() && s_reads++ < SHORT_READS;
    if (returns_) s_only_reading = true;
    gl_enter(reason);
}

ContextToRead::~ContextToRead() {
    if (!returns_) return;
    s_only_reading = false;
    if (eligible()) {
        rt_release();
    } else { // the context stays on this thread after all
        if (g_frame_generator) g_frame_generator->release();
        frame_cost_spoil();
    }
}

// --- Commands that don't come from the chip ---

template <typename Request> static bool record(int op, const Request& request) {
    void* room = gl_records() ? rt_cmd_begin(op, 0, sizeof request) : nullptr;
    if (!room) return false;
    std::memcpy(room, &request, sizeof request);
    rt_cmd_commit();
    return true;
}

struct Peek {
    int x, y, w, h;
    u16* out;
};
int gl_renderer_fbo_peek_deferred(int x, int y, int w, int h, u16* out) {
    if (!inside_vram(x, y, w, h) || !g_gl.raster_ok) return 0;
    return record(RTH_PEEK, Peek{x, y, w, h, out}) || gl_renderer_fbo_peek(x, y, w, h, out);
}

bool record_scale(int level) { return record(RTH_SCALE, level); }

struct Projected {
    ProjectedVertex v[3];
    GpuShape shape;
};
void gl_renderer_draw_projected_triangle(const ProjectedVertex v[3], const GpuShape& shape) {
    if (record(RTH_PROJECTED_TRIANGLE, Projected{{v[0], v[1], v[2]}, shape})) return;
    gl_enter("projected_oversize");
    draw_projected_triangle(v, shape);
}

const GpuShape* gl_requested_shape(int op, const void* payload) {
    return op == RTH_PROJECTED_TRIANGLE ? &static_cast<const Projected*>(payload)->shape : nullptr;
}

bool gl_requested_triangle(int op, const void* payload, RecordedTriangle* out) {
    if (op != RTH_PROJECTED_TRIANGLE) return false;
    const auto* p = static_cast<const Projected*>(payload);
    *out = {};
    for (int i = 0; i < 3; i++) {
        const ProjectedVertex& v = p->v[i];
        out->x[i] = float(v.x / v.w), out->y[i] = float(v.y / v.w);
        out->look[i] = u32(16 * v.u) | u32(16 * v.v) << 16;
    }
    const GpuTexture& t = p->shape.texture;
    out->look[3] = u32(op);
    out->look[4] = u32(t.clut_x | t.clut_y << 16), out->look[5] = t.page;
    return true;
}

void gl_replay_moved(int op, const void* payload, const float x[3], const float y[3]) {
    if (op == RTH_SHAPE) return gl_draw_moved(*gl_recorded_shape(op, payload), x, y);
    Projected p = *static_cast<const Projected*>(payload);
    for (int i = 0; i < 3; i++) p.v[i].x = x[i] * p.v[i].w, p.v[i].y = y[i] * p.v[i].w;
    gl_replay_request(op, &p);
}

void gl_replay_request(int op, const void* payload) {
    if (op == RTH_PEEK) {
        const auto* p = static_cast<const Peek*>(payload);
        gl_renderer_fbo_peek(p->x, p->y, p->w, p->h, p->out);
    } else if (op == RTH_SCALE) {
        dyn_apply(*static_cast<const int*>(payload));
    } else if (op == RTH_PROJECTED_TRIANGLE) {
        const auto* p = static_cast<const Projected*>(payload);
        draw_projected_triangle(p->v, p->shape);
    }
}

// --- On the render thread ---

const FrameGenerator* g_frame_generator;

// Executes a recorded present. When the guest is far ahead, every other picture is skipped.
static void present(const void* payload, u32 bytes) {
    static bool s_skipped;
    const bool stale = !s_skipped && rt_frames_ahead() >= 2;
    s_skipped = false;
    g_presents.all++;
    if (g_frame_generator && g_frame_generator->present(payload, bytes, stale)) return;
    s_skipped = stale;
    if (stale)
        g_presents.stale++;
    else
        gl_present_replay(payload);
}

static void execute(void*, const RtRecordHeader* record, const void* payload) {
    if (record->type == RTH_FRAME) return frame_cost_end();
    if (frame_cost_wanted()) frame_cost_begin();
    if (g_frame_generator) g_frame_generator->capture(record->type, payload, record->payload_bytes);
    if (record->type == RTH_PRESENT) return present(payload, record->payload_bytes);
    gl_replay(record->type, payload);
}

static u64 tick(void*, u64 now_ns) { return g_frame_generator ? g_frame_generator->tick(now_ns) : 0; }

static void bind(void*, bool on) {
    if (on) {
        SDL_GL_MakeCurrent(gl_context_window(), static_cast<SDL_GLContext>(g_gl.ctx));
        if (rt_on_render_thread()) frame_cost_resume();
        return;
    }
    if (rt_on_render_thread() && s_only_reading) {
        frame_cost_pause();
    } else if (rt_on_render_thread()) {
        if (g_frame_generator) g_frame_generator->release();
        frame_cost_spoil();
    }
    p_glFlush();
    SDL_GL_MakeCurrent(gl_context_window(), nullptr);
}

// --- Start, stop, frames ---

static bool eligible() {
    return g_gl.raster_ok && !g_gl.cpu_auth_dual && !g_gl.depth24_skip_up && !gpu_display_is_depth24() && !g_gl.pass_active &&
           !psx_netplay_active() && !interpolation_runs() && gr_backend() == GR_OPENGL;
}

int gl_renderer_render_thread_start(int max_frames) {
    if (g_gl.rth_on) return 1;
    if (!eligible()) return 0;
    flush_drawing(SITE_THREAD);
    flush_cpu_upload();
    gl_present_thread_start();
    constexpr u64 RING_BYTES = 32 << 20;
    g_gl.rth_on = true;
    if (!rt_start({RING_BYTES, std::clamp(max_frames, 1, 8), execute, bind, nullptr, tick})) {
        g_gl.rth_on = false;
        gl_present_thread_stop();
        return 0;
    }
    g_psx_stop_drawing = gl_renderer_render_thread_stop;
    gr_refresh_backend();
    return 1;
}

void gl_renderer_render_thread_stop() {
    if (!g_gl.rth_on) return;
    rt_stop();
    g_gl.rth_on = false;
    gl_present_thread_stop();
    gr_refresh_backend();
}

// True if emulation waits for the card, and for much longer than it would wait for a display.
static bool s_is_slow;

void gl_renderer_render_thread_frame_boundary() {
    if (!g_gl.rth_on) return;
    s_reads = 0;
    if (g_frame_generator) g_frame_generator->boundary();
    const bool may_run = eligible();
    if (rt_held() && may_run) rt_release();
    if (!may_run) gl_enter("ineligible");
    if (!rt_held() && frame_cost_wanted()) record(RTH_FRAME, 0);
    rt_frame_end();

    constexpr u64 LONG_NS = 50'000'000;
    static u64 s_waited;
    const u64 waited = rt_backpressure_ns();
    s_is_slow = waited - std::exchange(s_waited, waited) > LONG_NS;
}

// In fast-forward, the guest may run ahead as long as the card keeps up. With a slow card, the next caller that needs the
// context would have to wait until the card has drawn everything.
void gl_renderer_render_thread_skip_picture() {
    if (g_gl.rth_on && s_is_slow) rt_frame_end();
}

// --- Report ---

int gl_renderer_render_thread_json(char* out, size_t size) {
    RtStats s = {};
    rt_get_stats(&s);
    const auto n = [](u64 value) { return static_cast<unsigned long long>(value); };
    const auto ms = [](u64 ns) { return double(ns) / 1e6; };
    int length = 0;
    const auto add = [&](const char* format, auto... values) {
        if (length >= 0 && size_t(length) < size)
            length += std::snprintf(out + length, size - size_t(length), format, values...);
    };
    add("\"active\":%d,\"held\":%d,\"max_frames\":%d,\"records\":%llu,\"bytes\":%llu,"
        "\"frames_produced\":%llu,\"frames_consumed\":%llu,\"presents\":%llu,\"presents_stale\":%llu,"
        "\"acquires\":%llu,\"releases\":%llu,\"oversize\":%llu,",
        int(g_gl.rth_on), s.held, s.max_frames, n(s.records), n(s.bytes), n(s.frames_produced), n(s.frames_consumed),
        n(g_presents.all), n(g_presents.stale), n(s.acquires), n(s.releases), n(s.oversize));
    add("\"backpressure_waits\":%llu,\"backpressure_ms\":%.3f,\"ring_full_waits\":%llu,\"ring_full_ms\":%.3f,"
        "\"acquire_ms\":%.3f,\"render_busy_ms\":%.3f,\"render_idle_ms\":%.3f,\"ring_high_water\":%llu,"
        "\"recent_acquires\":[",
        n(s.backpressure_waits), ms(s.backpressure_ns), n(s.ring_full_waits), ms(s.ring_full_ns), ms(s.acquire_ns),
        ms(s.render_busy_ns), ms(s.render_idle_ns), n(s.ring_high_water));
    RtAcquireEvent events[16];
    const int count = rt_acquire_events(events, 16);
    for (int i = 0; i < count; i++)
        add("%s{\"frame\":%llu,\"wait_us\":%.1f,\"reason\":\"%s\"}", i ? "," : "", n(events[i].frame),
            double(events[i].wait_ns) / 1e3, events[i].reason);
    add("]%s", "");
    return length;
}
