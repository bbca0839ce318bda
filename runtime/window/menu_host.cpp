#include "runtime/window/menu_host.h"

#include "runtime/include/plugin_api.h"

#include <atomic>
#include <mutex>
#include <thread>

// --- Video settings ---

u32 psx_host_video_live_changes(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested) {
    if (!running || !requested) return 0;
    u32 bits = 0;
    if (running->fullscreen != requested->fullscreen) bits |= VIDEO_LIVE_FULLSCREEN;
    if (running->frame_generation != requested->frame_generation) bits |= VIDEO_LIVE_FRAME_GENERATION;
    if (running->resolution != requested->resolution || running->supersample != requested->supersample)
        bits |= VIDEO_LIVE_RESOLUTION;
    return bits;
}

u32 psx_host_video_restart_bits(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested) {
    if (!running || !requested) return 0;
    u32 bits = 0;
    if (running->renderer != requested->renderer) bits |= VIDEO_RESTART_RENDERER;
    if (running->scale != requested->scale) bits |= VIDEO_RESTART_SCALE;
    if (running->render_thread != requested->render_thread || running->present_thread != requested->present_thread)
        bits |= VIDEO_RESTART_THREADS;
    return bits;
}

u32 psx_host_video_restart_bits_backend(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested,
                                        bool live_capable) {
    u32 bits = psx_host_video_restart_bits(running, requested);
    if (!live_capable && psx_host_video_live_changes(running, requested) & VIDEO_LIVE_RESOLUTION) bits |= VIDEO_RESTART_SCALE;
    return bits;
}

// --- Provider ---

static const PsxMenuProvider* s_provider;

int psx_menu_set_provider(const PsxMenuProvider* provider) {
    if (provider && provider->version != 1) return 0;
    s_provider = provider;
    return 1;
}
const PsxMenuProvider* psx_menu_provider() { return s_provider; }

// --- Pausing the guest ---

static constexpr int MAX_REASONS = 8;
static const char* s_reasons[MAX_REASONS];
static int s_depth;
static bool (*s_refuses)(const char* reason);

int psx_host_pause_push(const char* reason) {
    if ((s_refuses && s_refuses(reason)) || s_depth == MAX_REASONS) return 0;
    s_reasons[s_depth++] = reason ? reason : "host";
    return 1;
}
void psx_host_pause_pop() {
    if (s_depth > 0) s_depth--;
}
int psx_host_pause_depth() { return s_depth; }
const char* psx_host_pause_reason() { return s_depth > 0 ? s_reasons[s_depth - 1] : nullptr; }
void psx_host_pause_set_refuse_probe(bool (*probe)(const char* reason)) { s_refuses = probe; }

// --- Over the picture ---

namespace {

// A callback that can be replaced while another thread is running it.
class DrawSlot {
public:
    bool set(HostDraw draw, void* data) {
        {
            std::lock_guard lock(mutex_);
            draw_ = draw;
            data_ = data;
        }
        const bool from_inside = s_inside == this;
        while (!from_inside && running_) std::this_thread::yield();
        return from_inside;
    }

    void draw(int width, int height) {
        if (width < 1 || height < 1) return;
        mutex_.lock();
        const HostDraw draw = draw_;
        void* const data = data_;
        running_++;
        mutex_.unlock();
        if (draw) {
            s_inside = this;
            draw(width, height, data);
            s_inside = nullptr;
        }
        running_--;
    }

    bool is_set() {
        std::lock_guard lock(mutex_);
        return draw_ != nullptr;
    }

private:
    static thread_local DrawSlot* s_inside; // the slot whose callback the current thread is running
    std::mutex mutex_;
    HostDraw draw_ = nullptr;
    void* data_ = nullptr;
    std::atomic<int> running_ = 0;
};
thread_local DrawSlot* DrawSlot::s_inside;

DrawSlot s_hud, s_overlay;

} // namespace

SDL_Renderer* g_host_overlay_renderer;

void psx_host_hud_draw(int width, int height) { s_hud.draw(width, height); }
bool psx_host_hud_has_draw() { return s_hud.is_set(); }
void psx_host_overlay_draw(int width, int height) { s_overlay.draw(width, height); }
int psx_host_set_hud_draw_cb(PsxHudDrawFn draw, void* data) { return s_hud.set(draw, data); }
void psx_host_overlay_set_draw_cb(HostDraw draw, void* data) { s_overlay.set(draw, data); }
bool psx_host_overlay_has_draw() { return s_overlay.is_set(); }

// --- Who gets the input ---

static int (*s_sink)(const void* sdl_event, void* context);
static void* s_sink_context;
static bool s_ui_capture;

void psx_host_set_input_sink(int (*sink)(const void* sdl_event, void* context), void* context) {
    s_sink = sink;
    s_sink_context = context;
}
bool psx_host_input_sink_dispatch(const void* sdl_event) {
    return sdl_event && s_sink && s_sink(sdl_event, s_sink_context) != 0;
}
void psx_host_set_ui_capture(bool on) { s_ui_capture = on; }
bool psx_host_ui_capture_active() { return s_ui_capture; }
