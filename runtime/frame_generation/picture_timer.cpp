#include "runtime/frame_generation/picture_timer.h"

#include "platform/clock.h"
#include "runtime/opengl/gl.h"

constexpr u64 PICTURES = 4;
static struct {
    GLuint queries[PICTURES];
    bool timed[PICTURES]; // set if the graphics card has measured the time as well
    u64 cpu_ns[PICTURES];
    u64 begun, taken; // number of pictures that were measured, and of those whose result was taken
    u64 start, swaps_before;
    bool open, on_card;
} s_timer;

static bool can_time() {
    if (!p_glGenQueries || !p_glBeginQuery || !p_glEndQuery || !p_glGetQueryObjectui64v) return false;
    if (!s_timer.queries[0]) p_glGenQueries(PICTURES, s_timer.queries);
    return true;
}

void picture_timer_begin() {
    s_timer.open = s_timer.begun - s_timer.taken < PICTURES;
    s_timer.start = monotonic_ns();
    s_timer.swaps_before = g_host_ledger.swap_ns;
    const u64 slot = s_timer.begun % PICTURES;
    s_timer.on_card = s_timer.open && can_time();
    if (s_timer.open) s_timer.timed[slot] = s_timer.on_card;
    if (s_timer.on_card) p_glBeginQuery(GL_TIME_ELAPSED, s_timer.queries[slot]);
}

void picture_timer_card_done() {
    if (s_timer.on_card) p_glEndQuery(GL_TIME_ELAPSED);
    s_timer.on_card = false;
}

void picture_timer_end(bool drawn) {
    picture_timer_card_done();
    if (!s_timer.open || !drawn) return;
    const u64 swapping = g_host_ledger.swap_ns - s_timer.swaps_before;
    s_timer.cpu_ns[s_timer.begun++ % PICTURES] = monotonic_ns() - s_timer.start - swapping;
}

bool picture_timer_take(PictureCost* out) {
    if (s_timer.taken == s_timer.begun) return false;
    const u64 slot = s_timer.taken % PICTURES;
    GLuint64 there = 0, gpu_ns = 0;
    if (s_timer.timed[slot]) {
        p_glGetQueryObjectui64v(s_timer.queries[slot], GL_QUERY_RESULT_AVAILABLE, &there);
        if (!there) return false;
        p_glGetQueryObjectui64v(s_timer.queries[slot], GL_QUERY_RESULT, &gpu_ns);
    }
    s_timer.taken++;
    *out = {s_timer.cpu_ns[slot], gpu_ns};
    return true;
}

void picture_timer_free() {
    if (s_timer.queries[0]) p_glDeleteQueries(PICTURES, s_timer.queries);
    s_timer = {};
}
