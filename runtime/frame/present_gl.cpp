// Shows the OpenGL renderer's pictures. Only movies are finished here first.
#include "platform/environment.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/frame/cadence.h"
#include "runtime/frame/present_local.h"
#include "runtime/frame_generation/frame_generation.h"
#include "runtime/host/window.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/present/gl_present.h"

#include <SDL3/SDL.h>

bool g_frame_interpolation;
int g_frame_interpolation_fps, g_frame_interpolation_blend, g_frame_interpolation_source;

static u64 window_flags() {
    gl_renderer_window_attributes();
    return SDL_WINDOW_OPENGL;
}

static void set_aspect() { gl_renderer_set_display_aspect(g_video_aspect_num, g_video_aspect_den); }

static bool start() {
    set_aspect();
    return gl_renderer_init_context(g_sdl_window) != 0;
}

// PSX_GL_FORCE_CPU_PRESENT=1: what is shown goes through memory, to tell faults of drawing from those of showing.
static bool goes_through_memory() {
    static const bool s_wanted = env_on("PSX_GL_FORCE_CPU_PRESENT");
    return s_wanted;
}

// A picture that lasts as long as the guest's frame would slow down whoever is in a hurry.
static void let_interpolate(bool wanted) { gl_renderer_set_interpolation_suspended(!wanted || fast_forward_speed() != 0); }

static bool show_vram(const GpuDisplayInfo& d, const Picture& picture) {
    if (goes_through_memory()) return false;
    let_interpolate(picture.blends);
    gl_renderer_present_vram(d.x, d.y, d.width, d.height, picture.lines, g_video_aa, picture.is_43);
    gl_renderer_render_thread_frame_boundary();
    return true;
}

static bool show_wide(const GpuDisplayInfo& d, const Picture& picture) {
    if (goes_through_memory()) return false;
    let_interpolate(!mdec_recently_active(2));
    gl_renderer_present_wide_fbo(wide_key(d), d.y, d.width, d.height, picture.lines, g_video_aa);
    gl_renderer_render_thread_frame_boundary();
    return true;
}

static void show(const Picture& picture) {
    let_interpolate(false);
    gl_renderer_note_present_depth24(picture.movie);
    gl_renderer_present(picture.pixels, picture.width, picture.height, picture.lines, g_video_aa, picture.is_43);
    gl_renderer_render_thread_frame_boundary();
}

static void show_blank() {
    gl_renderer_present_blank();
    gl_renderer_render_thread_frame_boundary();
}

static bool show_again() {
    let_interpolate(false);
    const bool shown = gl_renderer_present_hold_last();
    if (shown) gl_renderer_render_thread_frame_boundary();
    return shown;
}

// Blended pictures come more often than the guest's frames, and keep their own time.
static void set_swap_interval(int interval) {
    // A display that follows the game can show more than it happens to at the moment.
    const double most_hz = g_video_vsync == VSYNC_VARIABLE_REFRESH ? g_host_refresh_max_hz : g_host_refresh_hz;
    const double guest_hz = g_frame_period_ms > 0 ? 1000 / g_frame_period_ms : 0;
    gl_renderer_frame_gen_configure(most_hz, guest_hz);
    gl_renderer_set_swap_interval(g_frame_interpolation ? 0 : interval);
    gl_renderer_set_interpolation_source(g_frame_interpolation_source);
    if (g_frame_interpolation)
        gl_renderer_set_interpolation(true, g_host_refresh_hz, g_frame_interpolation_fps, guest_hz,
                                      g_frame_interpolation_blend);
}

const Presenter OPENGL_PRESENTER = {window_flags, start,      gl_renderer_shutdown, show_vram,         show_wide,
                                    show,         show_blank, show_again,           set_swap_interval, set_aspect};
