// The functions through which the frame loop shows pictures with OpenGL.
#include "platform/environment.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/present/gl_present.h"

#include <SDL3/SDL.h>

static u64 flags() {
    gl_renderer_window_attributes();
    return SDL_WINDOW_OPENGL;
}

// With PSX_GL_FORCE_CPU_PRESENT=1, pictures are shown from memory. That helps to tell errors in drawing from errors in
// presentation.
static bool goes_through_memory() {
    static const bool s_wanted = env_on("PSX_GL_FORCE_CPU_PRESENT");
    return s_wanted;
}

static bool show_vram(const ShownPicture& p) {
    if (goes_through_memory()) return false;
    gl_renderer_set_interpolation_suspended(!p.moves);
    gl_renderer_present_vram(p.x, p.y, p.w, p.h, p.part, p.smooth, p.is_43);
    gl_renderer_render_thread_frame_boundary();
    return true;
}

static bool show_wide(const ShownPicture& p) {
    if (goes_through_memory()) return false;
    gl_renderer_set_interpolation_suspended(!p.moves);
    gl_renderer_present_wide_fbo(p.x, p.y, p.w, p.h, p.part, p.smooth);
    gl_renderer_render_thread_frame_boundary();
    return true;
}

static void show(const u32* pixels, const ShownPicture& p, bool is_movie) {
    gl_renderer_set_interpolation_suspended(true);
    gl_renderer_note_present_depth24(is_movie);
    gl_renderer_present(pixels, p.w, p.h, p.part, p.smooth, p.is_43);
    gl_renderer_render_thread_frame_boundary();
}

static void show_blank() {
    gl_renderer_present_blank();
    gl_renderer_render_thread_frame_boundary();
}

static bool show_again() {
    gl_renderer_set_interpolation_suspended(true);
    const bool shown = gl_renderer_present_hold_last();
    if (shown) gl_renderer_render_thread_frame_boundary();
    return shown;
}

extern constinit const GpuWindow GL_WINDOW = {
    .flags = flags,
    .start = gl_renderer_init_context,
    .end = gl_renderer_shutdown,
    .set_aspect = gl_renderer_set_display_aspect,
    .set_swap_interval = gl_renderer_set_swap_interval,
    .show_vram = show_vram,
    .show_wide = show_wide,
    .show = show,
    .show_blank = show_blank,
    .show_again = show_again,
    .forget = gl_renderer_invalidate_present,
    .is_changed = gl_renderer_present_rect_dirty,
    .take_counts = gl_renderer_present_probe_take,
    .fit_wide_aspect = gl_renderer_fit_wide_aspect,
};
