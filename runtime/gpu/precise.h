// Triangles at their precise positions: asks runtime/precision for each corner, and puts what it says into the triangle.
#pragma once

#include "runtime/render/shape.h"

// Textures follow the depth of a surface instead of sliding over it.
void gpu_texture_correction_set(int on);
int gpu_texture_correction_enabled();
u32 gpu_texture_correction_hits(); // triangles the renderer drew so
void gpu_texture_correction_stats(u64* seen, u64* armed, u64* off, u64* no_source, u64* no_depth);

// A switch changed that needs precise positions, or positions before the division.
void gpu_pgxp_rederive_enable();
void gpu_projection_tracking_update();

int gpu_render_projective_enabled(); // a mod wants render passes drawn so, and one is being drawn right now
int gpu_render_projective_begin();   // 0: couldn't
void gpu_render_projective_end();

// --- The picture chip's own use. Of corners it says which word of the command has their positions. ---
extern bool g_gpu_precise; // whether there's anything to ask for
// Larger than the console draws, but for the chip's narrow coordinates: a wider picture shows such triangles.
bool precise_triangle_fits(const u32 (&word_indices)[3]);
// Whether these four corners have to be drawn as triangles: a rectangle keeps to whole pixels.
bool precise_quad_needs_triangles(const u32 (&word_indices)[4]);
bool renderer_draws_larger(); // than the console: there is room between its columns
void prepare_precise_triangle(GpuShape& triangle, const u32 (&word_indices)[3]);
