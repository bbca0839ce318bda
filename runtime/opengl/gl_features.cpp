// OpenGL's tables for runtime/render/features.h.
#include "runtime/opengl/gl_local.h"
#include "runtime/opengl/gl_thread.h"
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

static constexpr GpuThreads THREADS = {
    .start = gl_renderer_render_thread_start,
    .active = gl_renderer_render_thread_active,
    .measure = gl_renderer_render_thread_measure,
    .costs = gl_renderer_render_thread_costs,
    .skip_picture = gl_renderer_render_thread_skip_picture,
    .set_present_thread = gl_renderer_set_present_thread,
};

static constexpr GpuLiveScale LIVE_SCALE = {
    .can_change = gl_renderer_internal_scale_live_capable,
    .set = gl_renderer_set_internal_scale_live,
    .set_dynamic = gl_renderer_set_dynamic_resolution,
    .step_now = gl_renderer_step_internal_scale_now,
    .stats = gl_renderer_dynres_stats,
    .ledger = gl_renderer_host_ledger,
};

static constexpr GpuInterpolation INTERPOLATION = {
    .set = gl_renderer_set_interpolation,
    .set_blend = gl_renderer_set_interpolation_blend,
    .set_source = gl_renderer_set_interpolation_source,
    .owns_cadence = gl_renderer_interpolation_owns_cadence,
};

static constexpr GpuTextures TEXTURES = {
    .set_source = gl_renderer_set_texture_source,
    .replace = gl_renderer_set_hd_texture_mode,
    .forget = gl_renderer_clear_hd_texture_cache,
    .sync = gl_renderer_render_thread_sync,
    .banks_supported = gl_renderer_texture_banks_supported,
};

extern constinit const GpuFeatures GL_FEATURES = {
    .most_scale = GL_MOST_SCALE,
    .set_accurate_blending = gl_renderer_set_accurate_blending,
    .set_exact_vram = gl_renderer_set_cpu_auth_dual,
    .upload_costs = gl_renderer_runtime_diag,
    .window = &GL_WINDOW,
    .drawing = &DRAWING,
    .effects = &EFFECTS,
    .threads = &THREADS,
    .live_scale = &LIVE_SCALE,
    .interpolation = &INTERPOLATION,
    .frame_generation = &GL_FRAME_GENERATION,
    .textures = &TEXTURES,
};
