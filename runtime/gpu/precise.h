// Puts triangles at their precise positions, which runtime/precision keeps for each corner.
#pragma once

#include "runtime/render/shape.h"

// Textures follow the depth of a surface instead of sliding over it.
void gpu_texture_correction_set(int on);
int gpu_texture_correction_enabled();
u32 gpu_texture_correction_hits(); // triangles that were drawn with it
void gpu_texture_correction_stats(u64* seen, u64* armed, u64* off, u64* no_source, u64* no_depth);

// Call after changing a setting that needs precise positions or, for the second one, positions before the perspective division.
void gpu_pgxp_rederive_enable();
void gpu_projection_tracking_update();

int gpu_render_projective_enabled(); // a mod wants projective render passes, and one is being drawn
int gpu_render_projective_begin();   // 0: failed
void gpu_render_projective_end();

// --- For the GPU alone. `word_indices`: which words of the command have the corners' positions ---
extern bool g_gpu_precise; // false: no feature needs any of this
// Whether a triangle that is too large for the console is drawn all the same, because a wider picture shows it.
bool precise_triangle_fits(const u32 (&word_indices)[3]);
// Whether this quad has to be drawn as triangles, because a rectangle can't be placed between whole pixels.
bool precise_quad_needs_triangles(const u32 (&word_indices)[4]);
bool renderer_draws_larger(); // whether the resolution is above the console's
void prepare_precise_triangle(GpuShape& triangle, const u32 (&word_indices)[3]);
