// Shows finished pictures with SDL's own renderer.
#include "common/log.h"
#include "platform/clock.h"
#include "runtime/core/events.h"
#include "runtime/gpu/timeline.h"
#include "runtime/present/display_fit.h"
#include "runtime/present/present_image_ring.h"
#include "runtime/present/video_telemetry.h"
#include "runtime/render/backend.h"
#include "runtime/window/cadence.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture_local.h"
#include "runtime/window/screenshot.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdlib>

int g_video_aspect_num = 4, g_video_aspect_den = 3;
bool g_video_aa = true;

static SDL_Renderer* s_renderer;

// The displayed picture. The texture has exactly the size of the picture, so that smoothing doesn't mix in pixels from beyond
// its edges.
struct Screen {
    SDL_Texture* texture;
    int width, height;
    int smooth; // -1 if the scale mode hasn't been set yet
    // Copied from the Picture: the part of the screen that it fills, and whether it is shown as 4:3.
    ScreenPart part;
    bool is_43;
    bool is_shown; // false if the last picture was blank
};
static Screen s_screen;

// --- Layout ---

ScreenArea present_layout(int window_w, int window_h, ScreenPart part, bool is_43) {
    const int num = is_43 ? 4 : g_video_aspect_num, den = is_43 ? 3 : g_video_aspect_den;
    const WindowRect r = display_fit_part(display_fit(window_w, window_h, num, den), part);
    return {r.x, window_h - r.y - r.h, r.w, r.h};
}

// --- Start and end ---

static SDL_Renderer* create_renderer() {
    SDL_SetHint("SDL_RENDER_DRIVER", "opengl");
    SDL_Renderer* renderer = SDL_CreateRenderer(g_sdl_window, nullptr);
    if (renderer) return renderer;
    SDL_ResetHint("SDL_RENDER_DRIVER"); // any other driver will do
    return SDL_CreateRenderer(g_sdl_window, nullptr);
}

static bool start() {
    s_renderer = create_renderer();
    if (!s_renderer) {
        log_plain_error("SDL_CreateRenderer failed: %s", SDL_GetError());
        return false;
    }
    return true;
}

static bool fit_texture(int width, int height) {
    if (s_screen.texture && s_screen.width == width && s_screen.height == height) return true;
    SDL_Texture* texture = SDL_CreateTexture(s_renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING, width, height);
    if (!texture) {
        log_error("SDL_CreateTexture %dx%d failed: %s", width, height, SDL_GetError());
        return false;
    }
    if (s_screen.texture) SDL_DestroyTexture(s_screen.texture);
    s_screen = {texture, width, height, -1, {}, false, false};
    return true;
}

static void set_smooth(bool smooth) {
    if (s_screen.smooth == int(smooth)) return;
    s_screen.smooth = smooth;
    SDL_SetTextureScaleMode(s_screen.texture, smooth ? SDL_SCALEMODE_LINEAR : SDL_SCALEMODE_NEAREST);
}

static void set_swap_interval(int interval) { SDL_SetRenderVSync(s_renderer, interval != 0); }

static void end() {
    host_osd_release_sdl();
    if (s_screen.texture) SDL_DestroyTexture(s_screen.texture);
    SDL_DestroyRenderer(s_renderer);
    s_renderer = nullptr;
    s_screen = {};
}

// --- Showing ---

static void clear_to_black() {
    SDL_SetRenderDrawColor(s_renderer, 0, 0, 0, 255);
    SDL_RenderClear(s_renderer);
}

// Turns vsync off after three pictures for which the display took extremely long.
static void turn_off_slow_vsync(u64 present_ns) {
    constexpr u64 SLOW_NS = 250000000;
    constexpr u32 PATIENCE = 3;
    if (present_ns <= SLOW_NS || ++g_present_slow_count != PATIENCE) return;
    if (SDL_SetRenderVSync(s_renderer, 0)) g_present_vsync_disabled = true;
}

static void show() {
    host_osd_draw_sdl(s_renderer);
    software_present_capture(s_renderer);
    int w = 0, h = 0;
    SDL_GetRenderOutputSize(s_renderer, &w, &h);
    psx_video_telemetry_compose(VIDEO_SOFTWARE, gr_scale(), 0, 0, w, h, 0, 0);
    const u64 start = monotonic_ns();
    psx_video_telemetry_present(SDL_RenderPresent(s_renderer));
    turn_off_slow_vsync(monotonic_ns() - start);
    host_osd_present_done();
}

static void show_blank() {
    s_screen.is_shown = false;
    clear_to_black();
    show();
}

static bool show_again() {
    if (!s_screen.is_shown) return false;
    int w = 0, h = 0;
    SDL_GetRenderOutputSize(s_renderer, &w, &h);
    const ScreenArea area = present_layout(w, h, s_screen.part, s_screen.is_43);
    const SDL_FRect to = {float(area.x), float(area.y), float(area.w), float(area.h)};
    clear_to_black();
    SDL_RenderTexture(s_renderer, s_screen.texture, nullptr, &to);
    show();
    return true;
}

static void show_picture(const Picture& picture) {
    const size_t count = size_t(picture.width) * picture.height;
    smooth_60_present(picture.pixels, u32(picture.width), u32(picture.height), picture.blends);
    if (!picture.movie && picture.scale == 1 && !g_smooth_60fps) blend_with_previous(picture.pixels, u32(count));

    present_image_ring_push_argb(u32(interrupts_vblank_count()), picture.pixels, picture.width, picture.height);
    gpu_timeline_note(GPU_TIMELINE_PRESENT, TIMELINE_SOFTWARE, picture.height << 16 | picture.width);

    if (!fit_texture(picture.width, picture.height)) return;
    set_smooth(g_video_aa && !picture.movie);
    SDL_UpdateTexture(s_screen.texture, nullptr, picture.pixels, picture.width * 4);
    s_screen.part = picture.part;
    s_screen.is_43 = picture.is_43;
    s_screen.is_shown = true;
    show_again();
}

const Presenter SOFTWARE_PRESENTER = {nullptr,      start,      end,        nullptr,           nullptr,
                                      show_picture, show_blank, show_again, set_swap_interval, nullptr};
