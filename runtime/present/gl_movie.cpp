// Shows pictures that the host has finished itself, such as those of movies, which VRAM holds in another format.
#include "runtime/gpu/timeline.h"
#include "runtime/present/gl_present_local.h"

static struct {
    int filter;
    bool smooth_chroma, next_is_movie;
    GLuint tex;
    int w, h;
    u64 smoothed; // number of frames with smoothed chroma
} s_image;

void gl_renderer_set_fmv_filter(int filter) {
    if (filter >= MOVIE_NEAREST && filter <= MOVIE_BICUBIC) s_image.filter = filter;
}
void gl_renderer_set_fmv_chroma_smoothing(bool on) { s_image.smooth_chroma = on; }
bool gl_renderer_fmv_chroma_smoothing(u64* frames) {
    *frames = s_image.smoothed;
    return s_image.smooth_chroma;
}
void gl_renderer_note_present_depth24(bool on) { s_image.next_is_movie = on; }

static void upload(const u32* pixels, int w, int h) {
    if (!s_image.tex || s_image.w != w || s_image.h != h) {
        movie_picture_end();
        s_image.tex = make_texture(GL_RGBA8, w, h);
        s_image.w = w;
        s_image.h = h;
    }
    p_glBindTexture(GL_TEXTURE_2D, s_image.tex);
    p_glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, w, h, GL_BGRA, GL_UNSIGNED_BYTE, pixels);
}

void movie_picture_end() {
    if (s_image.tex) p_glDeleteTextures(1, &s_image.tex);
    s_image.tex = 0;
}

void gl_renderer_present(const u32* pixels, int w, int h, ScreenPart part, bool smooth, bool is_43) {
    gl_enter("present");
    if (!g_gl.ctx || !pixels || w <= 0 || h <= 0) return;
    follow_screen_colors();
    use_overlays(collect_overlays());
    interpolation_reset();
    upload(pixels, w, h);
    const WindowRect fit = begin_picture(is_43, part);
    const Sampling sampling = !smooth                           ? SAMPLE_PLAIN
                              : s_image.filter == MOVIE_SHARP   ? SAMPLE_SHARP
                              : s_image.filter == MOVIE_BICUBIC ? SAMPLE_BICUBIC
                                                                : SAMPLE_PLAIN;
    const bool is_movie = s_image.next_is_movie, smooth_chroma = s_image.smooth_chroma && is_movie;
    s_image.smoothed += smooth_chroma;
    draw_picture(whole_texture(s_image.tex, w, h), fit,
                 {.linear = smooth && s_image.filter != MOVIE_NEAREST,
                  .sampling = sampling,
                  .smooth_chroma = smooth_chroma,
                  .is_movie = is_movie});
    finish_picture(PATH_IMAGE, vram_rect(0, 0, w, h), fit);
    note_shown(PATH_IMAGE, {}, {});
    gpu_timeline_note(GPU_TIMELINE_PRESENT, TIMELINE_OTHER, h << 16 | w);
}
