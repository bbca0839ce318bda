// What a frame costs the render thread: its own time, without waiting and buffer swaps, and the card's.
#include <atomic>
#include <cstdlib>

#include "platform/clock.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/present/render_thread.h"

namespace {

// The card answers some frames later.
struct TimedFrame {
    GLuint query;
    u64 cpu_ns;
};

struct OpenFrame {
    bool open, spoilt, timed;
    u64 start, idle, swaps; // what the clocks showed
};

struct Totals {
    std::atomic<u64> frames, cost_ns, cpu_ns, gpu_ns, gpu_frames, dropped;
};

} // namespace

static std::atomic<bool> s_wanted;
static Totals s_totals;
static OpenFrame s_frame;
static constexpr u64 FRAMES = 8;
static TimedFrame s_timed[FRAMES];
static u64 s_closed, s_collected;

bool frame_cost_wanted() { return s_wanted; }
int gl_renderer_render_thread_measure(int on) { return s_wanted.exchange(on != 0); }

static bool can_time() {
    static const bool s_can = [] {
        const char* text = std::getenv("PSX_DYNRES_GPU_TIMER");
        if (!p_glGenQueries || !p_glBeginQuery || !p_glEndQuery || !p_glGetQueryObjectui64v ||
            (text && *text == '0'))
            return false;
        for (TimedFrame& frame : s_timed) p_glGenQueries(1, &frame.query);
        return true;
    }();
    return s_can;
}

void frame_cost_begin() {
    if (s_frame.open) return;
    s_frame = {true,
               false,
               can_time() && s_closed - s_collected < FRAMES,
               monotonic_ns(),
               rt_render_idle_ns(),
               g_host_ledger.swap_ns};
    if (s_frame.timed) p_glBeginQuery(GL_TIME_ELAPSED, s_timed[s_closed % FRAMES].query);
}

void frame_cost_spoil() { s_frame.spoilt = true; }

static void add_frame(u64 cpu_ns, u64 gpu_ns) {
    s_totals.frames++;
    s_totals.cpu_ns += cpu_ns;
    s_totals.gpu_ns += gpu_ns;
    s_totals.cost_ns += std::max(cpu_ns, gpu_ns);
}

static void collect() {
    for (; s_collected != s_closed; s_collected++) {
        const TimedFrame& frame = s_timed[s_collected % FRAMES];
        GLuint64 there = 0, gpu_ns = 0;
        p_glGetQueryObjectui64v(frame.query, GL_QUERY_RESULT_AVAILABLE, &there);
        if (!there) return;
        p_glGetQueryObjectui64v(frame.query, GL_QUERY_RESULT, &gpu_ns);
        s_totals.gpu_frames++;
        add_frame(frame.cpu_ns, gpu_ns);
    }
}

void frame_cost_end() {
    if (!s_frame.open) return;
    s_frame.open = false;
    if (s_frame.timed) p_glEndQuery(GL_TIME_ELAPSED);
    if (s_frame.spoilt) {
        s_totals.dropped++;
        return;
    }
    const u64 passed = monotonic_ns() - s_frame.start;
    const u64 beside = (rt_render_idle_ns() - s_frame.idle) + (g_host_ledger.swap_ns - s_frame.swaps);
    const u64 cpu_ns = passed > beside ? passed - beside : 0;
    if (s_frame.timed)
        s_timed[s_closed++ % FRAMES].cpu_ns = cpu_ns;
    else
        add_frame(cpu_ns, 0);
    collect();
}

void gl_renderer_render_thread_costs(GlFrameCosts* out) {
    if (!out) return;
    const Totals& t = s_totals;
    *out = {t.frames, t.cost_ns, t.cpu_ns, t.gpu_ns, t.gpu_frames, t.dropped};
}
