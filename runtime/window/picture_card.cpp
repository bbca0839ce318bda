// Shows pictures that the graphics card has drawn. The renderer supplies the functions for that in a table (GpuWindow). Only
// movies are finished here first.
#include "runtime/devices/mdec/mdec.h"
#include "runtime/render/features.h"
#include "runtime/window/cadence.h"
#include "runtime/window/picture_local.h"
#include "runtime/window/window.h"

static const GpuWindow* s_window; // set from start() to end()

static u64 window_flags() { return gr_features().window->flags(); }

static void set_aspect() { s_window->set_aspect(g_video_aspect_num, g_video_aspect_den); }

static bool start() {
    s_window = gr_features().window;
    set_aspect();
    return s_window->start(g_sdl_window) != 0;
}

static void end() { s_window->end(); }

// Describes a picture for the renderer. Frames aren't interpolated during fast-forward, because that takes as long as a frame
// at normal speed.
static ShownPicture shown(int x, int y, int w, int h, const Picture& picture, bool moves) {
    return {x, y, w, h, picture.part, g_video_aa, picture.is_43, moves && g_fast_forward_speed == 0};
}

static bool show_vram(const GpuDisplayInfo& d, const Picture& picture) {
    return s_window->show_vram(shown(d.x, d.y, d.width, d.height, picture, picture.blends));
}

static bool show_wide(const GpuDisplayInfo& d, const Picture& picture) {
    return s_window->show_wide(shown(wide_key(d), d.y, d.width, d.height, picture, !mdec_recently_active(2)));
}

static void show(const Picture& picture) {
    s_window->show(picture.pixels, shown(0, 0, picture.width, picture.height, picture, false), picture.movie);
}

static void show_blank() { s_window->show_blank(); }
static bool show_again() { return s_window->show_again(); }

// Sets the timing of the window and of blended pictures. Blended pictures come more often than the guest's frames, and have a
// timing of their own.
static void set_swap_interval(int interval) {
    // A display with variable refresh can show more pictures than its current rate.
    const double most_hz = g_video_vsync == VSYNC_VARIABLE_REFRESH ? g_host_refresh_max_hz : g_host_refresh_hz;
    const double guest_hz = g_frame_period_ms > 0 ? 1000 / g_frame_period_ms : 0;
    if (const GpuFrameGeneration* generation = gr_features().frame_generation) generation->configure(most_hz, guest_hz);
    const GpuInterpolation* interpolation = g_frame_interpolation ? gr_features().interpolation : nullptr;
    s_window->set_swap_interval(interpolation ? 0 : interval);
    if (!interpolation) return;
    interpolation->set_source(g_frame_interpolation_source);
    interpolation->set(true, g_host_refresh_hz, g_frame_interpolation_fps, guest_hz, g_frame_interpolation_blend);
}

const Presenter CARD_PRESENTER = {window_flags, start,      end,        show_vram,         show_wide,
                                  show,         show_blank, show_again, set_swap_interval, set_aspect};
