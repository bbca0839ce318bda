// What OpenGL can do beyond the guest's own drawing, by whoever does it.
#include "runtime/opengl/gl_local.h"
#include "runtime/present/gl_present.h"

static constexpr GpuFineDrawing DRAWING = {
    .set_dithering = gl_renderer_set_dithering,
    .set_texture_lod = gl_renderer_set_texture_lod,
    .set_texture_window_batching = gl_renderer_set_texture_window_batching,
    .set_wide_fast = gl_renderer_set_wide_fast,
    .set_depth = gl_renderer_set_pgxp_depth,
    .set_depth_threshold = gl_renderer_set_pgxp_depth_threshold,
    .set_color_perspective = gl_renderer_set_pgxp_color_perspective,
    .set_seam = gl_renderer_set_pgxp_seam,
};

static constexpr GpuEffects EFFECTS = {
    .set_scanlines = gl_renderer_set_scanlines,
    .load_bezel = gl_renderer_load_bezel,
    .set_movie_filter = gl_renderer_set_fmv_filter,
    .set_movie_chroma_smoothing = gl_renderer_set_fmv_chroma_smoothing,
    .set_bloom = gl_renderer_set_bloom,
    .set_post_aa = gl_renderer_set_post_aa,
    .set_post_shader = gl_renderer_set_post_shader,
};

extern constinit const GpuFeatures GL_FEATURES = {
    .most_scale = GL_MOST_SCALE,
    .set_accurate_blending = gl_renderer_set_accurate_blending,
    .drawing = &DRAWING,
    .effects = &EFFECTS,
};
