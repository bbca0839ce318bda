#include "runtime/window/picture_local.h"

#include "common/log.h"
#include "common/ring.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/gpu/display.h"
#include "runtime/netplay/session.h"
#include "runtime/render/backend.h"
#include "runtime/render/features.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/osd.h"

#include <algorithm>
#include <cstdlib>

bool g_frame_interpolation;
int g_frame_interpolation_fps, g_frame_interpolation_blend, g_frame_interpolation_source;
int g_video_depth24_trailing_margin;

void present_configure(const PresentSettings& settings) {
    g_video_vsync = settings.vsync;
    g_video_depth24_trailing_margin = settings.depth24_trailing_margin;
    g_smooth_60fps = settings.smooth_60fps;
    g_frame_interpolation = settings.interpolation;
    g_frame_interpolation_fps = settings.interpolation_fps;
}

static bool s_disabled_frame_presented, s_force_present_after_load;

// --- The presenter ---

static const Presenter* s_presenter; // null if there is no window

static const Presenter& chosen_presenter() { return gr_features().window ? CARD_PRESENTER : SOFTWARE_PRESENTER; }

u64 present_window_flags() {
    const Presenter& p = chosen_presenter();
    return p.window_flags ? p.window_flags() : 0;
}

bool present_start() {
    const Presenter* presenter = &chosen_presenter();
    bool started = presenter->start();
    if (!started && presenter != &SOFTWARE_PRESENTER) {
        gpu_use_renderer(GR_SOFTWARE);
        presenter = &SOFTWARE_PRESENTER;
        started = presenter->start();
    }
    s_presenter = started ? presenter : nullptr;
    return started;
}

void present_end() {
    if (s_presenter) s_presenter->end();
    s_presenter = nullptr;
}

void present_set_aspect() {
    if (s_presenter && s_presenter->set_aspect) s_presenter->set_aspect();
}

void present_set_swap_interval(int interval) {
    if (s_presenter) s_presenter->set_swap_interval(interval);
}

// --- Records ---

static Ring<PresentRecord> s_pres_ring;

bool present_ring_arm() { return s_pres_ring.arm(4096); }
u64 present_ring_total() { return s_pres_ring.total(); }

int present_ring_get(u64 sequence, PresentRecord* out) {
    const PresentRecord* record = s_pres_ring.get(sequence);
    if (record) *out = *record;
    return record != nullptr;
}

static void note_present(PresentKind kind, int width, int height) {
    if (!s_pres_ring.armed()) return;
    const u16 w = u16(width), h = u16(height);
    const int shown = kind == PRESENT_BLANK ? 0 : kind == PRESENT_WIDE ? ws_nw_present_width() : width;
    const bool is_fallback = kind == PRESENT_CANONICAL && ws_native_wide_active();
    WidescreenDebug widescreen;
    gpu_ws_get_debug(&widescreen);
    s_pres_ring.push({u32(interrupts_vblank_count()), w, h, u16(shown), kind, is_fallback, widescreen});
}

// --- Movies ---

// When a movie begins, VRAM still contains something else, so the movie's first frames are shown black.
struct MovieStart {
    bool was_decoding, saw_gap;
    int black_frames;
};
static MovieStart s_movie;

static void watch_for_movie(bool is_24bit) {
    if (!is_24bit) {
        s_movie = {false, true, 0};
        return;
    }
    const bool decoding = mdec_recently_active(3);
    if (!mdec_recently_active(30)) s_movie.saw_gap = true;
    if (decoding && !s_movie.was_decoding && s_movie.saw_gap) {
        s_movie.black_frames = 2;
        s_movie.saw_gap = false;
    }
    s_movie.was_decoding = decoding;
}

static void draw_movie_frame(const GpuDisplayInfo& d, const Picture& picture) {
    const u32 margin = u32(g_video_depth24_trailing_margin);
    const size_t count = size_t(picture.width) * picture.height;
    const bool drawn = gpu_depth24_stage_scanout(gpu_get_vram(), &d, picture.pixels, u32(d.width), margin) != 0;
    if (drawn && s_movie.black_frames == 0) {
        if (!gr_features().window) gpu_color_movie(picture.pixels, count); // graphics cards apply the colors themselves
        return;
    }
    if (drawn) s_movie.black_frames--;
    std::fill_n(picture.pixels, count, 0xFF000000);
}

// --- Pictures ---

// Returns memory for a picture. The memory grows with the largest picture so far.
static u32* picture_memory(size_t pixels) {
    static u32* s_pixels;
    static size_t s_capacity;
    if (pixels <= s_capacity) return s_pixels;
    auto* larger = static_cast<u32*>(realloc(s_pixels, pixels * sizeof(u32)));
    if (!larger) {
        log_error("failed to allocate %zu present pixels", pixels);
        return nullptr;
    }
    s_pixels = larger;
    s_capacity = pixels;
    return larger;
}

int wide_key(const GpuDisplayInfo& d) {
    return gpu_ws_netplay_local_viewport_width() ? gpu_ws_netplay_local_viewport_base_x() : ws_drawn_picture_at(d.x);
}

// Draws the wide picture. Returns false if the renderer has no wide surface for it.
static bool draw_wide_frame(const GpuDisplayInfo& d, Picture& picture) {
    picture.scale = gr_scale();
    picture.width = ws_nw_present_width() * picture.scale;
    picture.height = d.height * picture.scale;
    picture.pixels = picture_memory(size_t(picture.width) * picture.height);
    if (!picture.pixels || !gr_render_wide_display(picture.pixels, u32(picture.width) * 4, wide_key(d), d.y, d.height))
        return false;
    gpu_color_scanout(picture.pixels, size_t(picture.width) * picture.height);
    return true;
}

static void draw_frame(const GpuDisplayInfo& d, const Picture& picture) {
    const auto render = picture.scale > 1 ? gr_render_display_hires : gr_render_display;
    render(picture.pixels, u32(picture.width) * 4, d.x, d.y, d.width, d.height);
    gpu_color_scanout(picture.pixels, size_t(picture.width) * picture.height);
}

static void present_blank(const GpuDisplayInfo& d) {
    smooth_60_present(nullptr, 0, 0, false);
    note_present(PRESENT_BLANK, d.width, d.height);
    if (s_disabled_frame_presented && !s_force_present_after_load && !host_osd_needs_present()) return;
    s_disabled_frame_presented = true;
    s_force_present_after_load = false;
    if (s_presenter) s_presenter->show_blank();
}

// Crops the picture to the part that a session shows to the local player. Returns false if the session doesn't do that.
static bool crop_to_local_view(GpuDisplayInfo& d) {
    int x = 0, y = 0, w = 0, h = 0;
    if (!psx_netplay_active() || d.is_24bit || !psx_netplay_local_view(d.width, d.height, &x, &y, &w, &h)) return false;
    if (x < 0 || y < 0 || w <= 0 || h <= 0 || w > d.width - x || h > d.height - y) return false;
    d.x += x, d.y += y, d.width = w, d.height = h;
    return true;
}

// Shows spectators both halves of a split screen that is drawn for players who see only their own.
static void show_both_halves(Picture& picture) {
    if (!g_ws_on || !gpu_last_frame_vertical_split_screen()) return;
    const int mode = gpu_ws_local_viewport_mode();
    if (mode == WS_NATIVE_WIDE) picture.blends = false; // VRAM has the console's own picture, without the wide halves' margins
    if (mode == WS_RATIO) picture.part.lines /= 2;      // each half has the shape of the window's picture
}

void present_frame() {
    GpuDisplayInfo d = gpu_get_shown_picture();
    watch_for_movie(d.is_24bit);
    if (d.disabled || d.width <= 0 || d.height <= 0) {
        present_blank(d);
        return;
    }
    s_disabled_frame_presented = s_force_present_after_load = false;

    if (!s_presenter) return;

    const bool watches = psx_netplay_is_spectator() != 0;
    const bool has_local_view = crop_to_local_view(d), is_half = !has_local_view && !watches && ws_crop_to_own_half(&d);
    Picture picture = {};
    picture.movie = d.is_24bit;
    if (!has_local_view) picture.part = gpu_display_screen_part();
    picture.blends = !d.is_24bit && !has_local_view && game_has_started() && (is_half || !ws_picture_is_43());
    if (watches) show_both_halves(picture);
    picture.is_43 = !picture.blends;
    const PresentKind kind = picture.blends ? PRESENT_CANONICAL : PRESENT_NATIVE_43;
    // After a state was loaded, the window keeps its old picture until the guest has drawn a complete one.
    if (picture.blends && g_ws_on && ws_picture_is_stale()) return;
    if (picture.blends && ws_native_wide_active()) {
        if (s_presenter->show_wide ? s_presenter->show_wide(d, picture) : draw_wide_frame(d, picture)) {
            note_present(PRESENT_WIDE, d.width, d.height);
            if (!s_presenter->show_wide) s_presenter->show(picture);
            return;
        }
        // Only the middle of the wide picture is available, so it is shown as 4:3.
        picture.is_43 = !is_half;
    }
    if (!picture.movie && s_presenter->show_vram && s_presenter->show_vram(d, picture)) {
        note_present(kind, d.width, d.height);
        return;
    }
    picture.scale = d.is_24bit ? 1 : std::clamp(gr_scale(), 1, 4);
    picture.width = d.width * picture.scale;
    picture.height = d.height * picture.scale;
    picture.pixels = picture_memory(size_t(picture.width) * picture.height);
    if (!picture.pixels) return;

    note_present(kind, d.width, d.height);
    if (picture.movie)
        draw_movie_frame(d, picture);
    else
        draw_frame(d, picture);
    s_presenter->show(picture);
}

void present_again() {
    if (s_presenter && !s_presenter->show_again()) s_presenter->show_blank();
}

void present_force_after_load() {
    s_force_present_after_load = true;
    const GpuWindow* window = gr_features().window;
    if (window && window->forget) window->forget();
}

void present_reset() {
    s_disabled_frame_presented = s_force_present_after_load = false;
    s_movie = {};
    smooth_60_present(nullptr, 0, 0, false);
}
