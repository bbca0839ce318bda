// Puts triangles at their precise positions, which runtime/precision keeps for each corner.
#pragma once

#include "runtime/render/shape.h"

// Turns texture correction on or off. With it, textures follow the depth of a surface instead of sliding over it.
void gpu_texture_correction_set(int on);
int gpu_texture_correction_enabled();
// Returns the number of triangles that were drawn with texture correction.
u32 gpu_texture_correction_hits();
void gpu_texture_correction_stats(u64* seen, u64* armed, u64* off, u64* no_source, u64* no_depth);

// Call these functions after changing a setting that needs precise positions or, for the second function, positions before the
// perspective division.
void gpu_pgxp_rederive_enable();
void gpu_projection_tracking_update();

// Returns whether a mod wants projective render passes, and one is being drawn.
int gpu_render_projective_enabled();
// Begins a projective render pass. Returns 0 on failure.
int gpu_render_projective_begin();
void gpu_render_projective_end();

// --- For the GPU alone. `word_indices`: which words of the command have the corners' positions ---
extern bool g_gpu_precise; // false if no feature needs precise positions
// Returns whether to draw a triangle that is too large for the console, because a wider picture shows it.
bool precise_triangle_fits(const u32 (&word_indices)[3]);
// Returns whether this quad has to be drawn as triangles, because a rectangle can't have precise positions.
bool precise_quad_needs_triangles(const u32 (&word_indices)[4]);
// Returns whether squeezed shapes may be between the console's pixels, which only a higher resolution shows. They aren't in a
// match, because they would also look a little different in VRAM, which has to be the same for all players.
bool squeezes_between_pixels();
void prepare_precise_triangle(GpuShape& triangle, const u32 (&word_indices)[3]);
