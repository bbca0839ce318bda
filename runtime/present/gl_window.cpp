// Holds the window's picture, and swaps the buffers to show it. The swap happens here, or on a present thread that waits for
// the display instead. That thread has a second context.
//
// For the present thread, pictures are drawn into slots. These are textures that both contexts share. Fences tell each side
// when the other one is done with a slot.
#include "runtime/present/gl_present_local.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/desktop_windows.h"
#include "platform/environment.h"
#include "runtime/present/present_thread.h"
#include "runtime/present/video_telemetry.h"

#include <SDL3/SDL.h>
#include <atomic>

namespace {

struct Slot {
    GlTarget picture;
    u32 generation; // number of times that the slot's texture was created
};
// The present thread's own framebuffer for a slot, because contexts can't share framebuffers.
struct SlotView {
    GLuint fbo;
    u32 generation;
};

} // namespace

static struct {
    int wanted_slots; // number of slots for the present thread; 0 if there is none
    bool runs;
    SDL_GLContext context;
    SDL_Window* hidden_window;
    Slot slots[PT_SLOTS];
    SlotView views[PT_SLOTS];
    // The swap interval that is wanted, and the one that is set in the second context.
    std::atomic<int> interval;
    int applied_interval;
} s_thread;

// If two threads use one window, both recreate its buffers when its size changes, and drivers crash. So while the present
// thread runs, the main context has a hidden window of its own.
SDL_Window* gl_context_window() { return s_thread.runs ? s_thread.hidden_window : g_gl.win; }
static void move_context(SDL_Window* window) { SDL_GL_MakeCurrent(window, static_cast<SDL_GLContext>(g_gl.ctx)); }

// Returns the slot to draw into. Returns null if there is no present thread, or if it has just been stopped.
static Slot* current_slot() {
    if (!s_thread.runs) return nullptr;
    Slot& slot = s_thread.slots[pt_current()];
    const WindowSize size = window_size();
    if (fit_target(slot.picture, size.w, size.h)) slot.generation++;
    if (slot.picture.fbo) return &slot;
    log_error("present thread: can't create a picture of %dx%d; swaps stay on the render thread", size.w, size.h);
    gl_present_thread_stop();
    return nullptr;
}

void bind_window(GLenum target) {
    const Slot* slot = current_slot();
    p_glBindFramebuffer(target, slot ? slot->picture.fbo : 0);
}

void clear_window() {
    const WindowSize size = window_size();
    bind_window();
    p_glViewport(0, 0, size.w, size.h);
    p_glClearColor(0, 0, 0, 1);
    p_glClear(GL_COLOR_BUFFER_BIT);
}

// --- The swap ---

// Counts pictures by the milliseconds since the previous one, if PSX_PRESENT_TIMING is 1. The last entry includes all longer
// gaps.
static std::atomic<u64> s_gaps[SWAP_GAPS];

static bool measures_swaps() {
    static const bool s_wanted = env_is_1("PSX_PRESENT_TIMING");
    return s_wanted;
}

static void count_gap() {
    static std::atomic<u64> s_last; // shared, because either thread may swap
    const u64 now = monotonic_ns(), last = s_last.exchange(now);
    if (last) s_gaps[std::min<u64>((now - last) / 1000000, SWAP_GAPS - 1)]++;
}

bool gl_renderer_swap_gaps(u64 (&counts)[SWAP_GAPS]) {
    std::copy(s_gaps, s_gaps + SWAP_GAPS, counts);
    return measures_swaps();
}

static void swap_now() {
    psx_video_telemetry_present(SDL_GL_SwapWindow(g_gl.win));
    if (measures_swaps()) count_gap();
}

static void hand_over() {
    bind_window();
    const GLsync drawn = p_glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    p_glFlush();
    u64 previous;
    pt_submit(u64(reinterpret_cast<uintptr_t>(drawn)), &previous);
    if (!previous) return;
    // The slot's last picture may still be on its way to the window.
    const GLsync shown = reinterpret_cast<GLsync>(uintptr_t(previous));
    p_glWaitSync(shown, 0, GL_TIMEOUT_IGNORED);
    p_glDeleteSync(shown);
}

bool (*g_instead_of_swap)();

void swap_window() {
    if (g_instead_of_swap && g_instead_of_swap()) return;
    take_screenshot();
    const u64 start = monotonic_ns();
    if (s_thread.runs)
        hand_over();
    else
        swap_now();
    ledger_add(g_host_ledger.swap_ns, monotonic_ns() - start);
    ledger_add(g_host_ledger.swaps, 1);
}

static void set_interval(int interval) {
    if (!SDL_GL_SetSwapInterval(interval) && interval < 0) SDL_GL_SetSwapInterval(1);
}

void gl_renderer_set_swap_interval(int interval) {
    gl_enter("set_swap_interval");
    g_gl.swap_interval = interval;
    s_thread.interval = interval;
    if (g_gl.ctx) set_interval(interval);
}

// --- On the present thread ---

static bool bind_context(void*, bool on) {
    constexpr int NOT_YET = -2;
    s_thread.applied_interval = NOT_YET;
    if (on) return SDL_GL_MakeCurrent(g_gl.win, s_thread.context);
    for (SlotView& view : s_thread.views) {
        if (view.fbo) p_glDeleteFramebuffers(1, &view.fbo);
        view = {};
    }
    p_glFinish();
    return SDL_GL_MakeCurrent(g_gl.win, nullptr);
}

static void apply_interval() {
    const int wanted = s_thread.interval;
    if (wanted != s_thread.applied_interval) set_interval(s_thread.applied_interval = wanted);
}

static void fit_view(SlotView& view, const Slot& slot) {
    if (!view.fbo) p_glGenFramebuffers(1, &view.fbo);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, view.fbo);
    if (view.generation == slot.generation) return;
    p_glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, slot.picture.tex, 0);
    view.generation = slot.generation;
}

static u64 show_slot(void*, int index, u64 fence) {
    const GLsync drawn = reinterpret_cast<GLsync>(uintptr_t(fence));
    apply_interval();
    p_glWaitSync(drawn, 0, GL_TIMEOUT_IGNORED);
    p_glDeleteSync(drawn);
    const Slot& slot = s_thread.slots[index];
    fit_view(s_thread.views[index], slot);
    const int w = slot.picture.w, h = slot.picture.h; // the window's size when the picture was drawn
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    p_glBlitFramebuffer(0, 0, w, h, 0, 0, w, h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    const GLsync shown = p_glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    swap_now();
    return u64(reinterpret_cast<uintptr_t>(shown));
}

static void forget_fence(void*, u64 fence) { p_glDeleteSync(reinterpret_cast<GLsync>(uintptr_t(fence))); }

// --- Start and end of the present thread, with the main context current ---

void gl_renderer_set_present_thread(bool on, int slots) { s_thread.wanted_slots = on ? std::clamp(slots, 2, PT_SLOTS) : 0; }

static SDL_GLContext make_second_context() {
    SDL_GL_SetAttribute(SDL_GL_SHARE_WITH_CURRENT_CONTEXT, 1);
    const SDL_GLContext context = SDL_GL_CreateContext(g_gl.win);
    SDL_GL_SetAttribute(SDL_GL_SHARE_WITH_CURRENT_CONTEXT, 0);
    if (!context) log_error("present thread: shared context failed (%s); swaps stay on the render thread", SDL_GetError());
    SDL_GL_MakeCurrent(g_gl.win, nullptr);
    return context;
}

void gl_present_thread_start() {
    if (!s_thread.wanted_slots || s_thread.runs || !g_gl.ctx) return;
    if (!p_glFenceSync || !p_glWaitSync || !p_glDeleteSync)
        return log_error("present thread: no sync objects; swaps stay on the render thread");
    if (!s_thread.hidden_window) s_thread.hidden_window = create_window("", 1, 1, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
    if (!s_thread.hidden_window)
        return log_error("present thread: can't create a second window (%s); swaps stay on the render thread", SDL_GetError());
    s_thread.context = make_second_context();
    if (!s_thread.context) return move_context(g_gl.win);
    move_context(s_thread.hidden_window);
    s_thread.interval = g_gl.swap_interval;
    s_thread.runs = pt_start({s_thread.wanted_slots, bind_context, show_slot, forget_fence, nullptr});
    if (s_thread.runs) return log_info("present thread on (%d slots)", s_thread.wanted_slots);
    log_error("present thread: start failed; swaps stay on the render thread");
    SDL_GL_DestroyContext(s_thread.context);
    move_context(g_gl.win);
}

void gl_present_thread_stop() {
    if (!s_thread.runs) return;
    p_glFlush();
    pt_stop();
    s_thread.runs = false;
    for (Slot& slot : s_thread.slots) free_target(slot.picture);
    SDL_GL_DestroyContext(s_thread.context);
    move_context(g_gl.win);
    bind_window();
}

void gl_present_window_end() {
    if (s_thread.hidden_window) destroy_window(s_thread.hidden_window);
    s_thread.hidden_window = nullptr;
}

int gl_renderer_present_thread_json(char* text, size_t size) {
    PtStats s;
    pt_get_stats(&s);
    return snprintf(text, size,
                    "\"present_thread\":{\"active\":%d,\"slots\":%d,\"submits\":%llu,\"presents\":%llu,"
                    "\"waits\":%llu,\"wait_ms\":%.3f,\"swap_ms_avg\":%.3f,\"swap_ms_max\":%.3f,\"queued_high\":%d}",
                    s_thread.runs, s.slots, (unsigned long long)s.submits, (unsigned long long)s.presents,
                    (unsigned long long)s.waits, double(s.wait_ns) / 1e6,
                    s.presents ? double(s.present_ns) / double(s.presents) / 1e6 : 0, double(s.present_ns_max) / 1e6,
                    s.queued_high);
}
