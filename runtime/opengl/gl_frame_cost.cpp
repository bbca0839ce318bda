// Measures what a frame costs: the time of the render thread, without waiting and buffer swaps, and the time of the graphics
// card.
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/render/render_thread.h"

#include <atomic>

namespace {

// A frame is timed in up to this many parts. Each pause begins another part. The card's times arrive some frames later.
constexpr int PARTS = 4;
struct TimedFrame {
    GLuint queries[PARTS];
    int parts;
    u64 cpu_ns;
};

struct Clocks {
    u64 now, idle, swaps;
    // Returns the time that passed until `later`, without waiting and buffer swaps.
    u64 between(const Clocks& later) const {
        const u64 beside = (later.idle - idle) + (later.swaps - swaps), passed = later.now - now;
        return passed > beside ? passed - beside : 0;
    }
};
struct OpenFrame {
    bool open, spoiled, timed, paused;
    Clocks since;
    u64 cpu_ns; // time of the frame's earlier parts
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

bool frame_cost_wanted() { return s_wanted || g_frame_generator; }
int gl_renderer_render_thread_measure(int on) { return s_wanted.exchange(on != 0); }

static bool can_time() {
    static const bool s_can = [] {
        if (!p_glGenQueries || !p_glBeginQuery || !p_glEndQuery || !p_glGetQueryObjectui64v ||
            !env_on("PSX_DYNRES_GPU_TIMER", true))
            return false;
        for (TimedFrame& frame : s_timed) p_glGenQueries(PARTS, frame.queries);
        return true;
    }();
    return s_can;
}

static Clocks clocks() { return {monotonic_ns(), rt_render_idle_ns(), g_host_ledger.swap_ns}; }

static void begin_part() {
    s_frame.since = clocks();
    if (!s_frame.timed) return;
    TimedFrame& frame = s_timed[s_closed % FRAMES];
    s_frame.spoiled |= frame.parts == PARTS;
    if (frame.parts < PARTS) frame.parts++;
    p_glBeginQuery(GL_TIME_ELAPSED, frame.queries[frame.parts - 1]);
}

static void end_part() {
    s_frame.cpu_ns += s_frame.since.between(clocks());
    if (s_frame.timed) p_glEndQuery(GL_TIME_ELAPSED);
}

void frame_cost_begin() {
    if (s_frame.open) return;
    s_frame = {true, false, can_time() && s_closed - s_collected < FRAMES, false, {}, 0};
    if (s_frame.timed) s_timed[s_closed % FRAMES].parts = 0;
    begin_part();
}

void frame_cost_pause() {
    if (!s_frame.open || s_frame.paused) return;
    end_part();
    s_frame.paused = true;
}

void frame_cost_resume() {
    if (!s_frame.open || !s_frame.paused) return;
    s_frame.paused = false;
    begin_part();
}

void frame_cost_spoil() { s_frame.spoiled = true; }

FrameCostAverages g_frame_cost_averages;

static void add_frame(u64 cpu_ns, u64 gpu_ns) {
    const auto fold = [](double& average, u64 ns) {
        average = average > 0 ? 0.9 * average + 1e-10 * double(ns) : 1e-9 * double(ns);
    };
    fold(g_frame_cost_averages.cpu_s, cpu_ns);
    fold(g_frame_cost_averages.gpu_s, gpu_ns);
    s_totals.frames++;
    s_totals.cpu_ns += cpu_ns;
    s_totals.gpu_ns += gpu_ns;
    s_totals.cost_ns += std::max(cpu_ns, gpu_ns);
}

static void collect() {
    for (; s_collected != s_closed; s_collected++) {
        const TimedFrame& frame = s_timed[s_collected % FRAMES];
        GLuint64 there = 0, gpu_ns = 0;
        p_glGetQueryObjectui64v(frame.queries[frame.parts - 1], GL_QUERY_RESULT_AVAILABLE, &there);
        if (!there) return;
        for (int i = 0; i < frame.parts; i++) {
            GLuint64 part = 0;
            p_glGetQueryObjectui64v(frame.queries[i], GL_QUERY_RESULT, &part);
            gpu_ns += part;
        }
        s_totals.gpu_frames++;
        add_frame(frame.cpu_ns, gpu_ns);
    }
}

void frame_cost_end() {
    if (!s_frame.open) return;
    frame_cost_resume();
    end_part();
    s_frame.open = false;
    if (s_frame.spoiled) {
        s_totals.dropped++;
        return;
    }
    if (s_frame.timed)
        s_timed[s_closed++ % FRAMES].cpu_ns = s_frame.cpu_ns;
    else
        add_frame(s_frame.cpu_ns, 0);
    collect();
}

void gl_renderer_render_thread_costs(GlFrameCosts* out) {
    if (!out) return;
    const Totals& t = s_totals;
    *out = {t.frames, t.cost_ns, t.cpu_ns, t.gpu_ns, t.gpu_frames, t.dropped};
}
