// The OpenGL renderer. It keeps VRAM on the graphics card, as the console's own 16-bit words and as a picture at the
// internal scale, and draws there. The console's GPU reaches it through its GpuBackend.
//
// Start-up, with a window made for OpenGL 3.3:
//     gr_set_backend(GR_OPENGL); gr_init(vram); gr_set_scale(...);
//     if (!gl_renderer_init_context(window)) gr_set_backend(GR_SOFTWARE) ...
//
// All functions are called on the emulation thread, which takes the context from the render thread if necessary.
#pragma once

#include "common/types.h"
#include "runtime/render/features.h"
#include "runtime/render/texture_source.h"

struct SDL_Window;

// --- Start and end ---
// Sets the attributes for the window. Call before creating it.
void gl_renderer_window_attributes();
// Creates the window's OpenGL context and starts the renderer. Returns 0 on failure; the log says why. Use the software
// renderer then.
int gl_renderer_init_context(SDL_Window* window);
// Ends the renderer. VRAM in memory then contains everything that was drawn.
void gl_renderer_shutdown();
// Returns the table of operations. While the render thread runs, they record commands for it.
const GpuBackend* gl_backend_get();
extern const GpuBackendExtras GL_EXTRAS;
extern const GpuFeatures GL_FEATURES;

// --- Settings; any time ---
void gl_renderer_set_accurate_blending(int on); // keeps colors in steps of the console's 5 bits
int gl_renderer_accurate_blending();
// GL_DITHER_FINE dithers the pixels of the output instead of the console's pixels.
enum GlDithering { GL_DITHER_OFF, GL_DITHER_CONSOLE, GL_DITHER_FINE };
void gl_renderer_set_dithering(int mode);
int gl_renderer_dithering();
// Sets whether textures at a distance are drawn from smaller versions. `anisotropy` is 1 to 16.
void gl_renderer_set_texture_lod(int on, int anisotropy);
int gl_renderer_texture_lod();
int gl_renderer_anisotropy();
int gl_renderer_set_texture_window_batching(int on);
int gl_renderer_get_texture_window_batching();

// --- Video memory ---
// Makes the software renderer draw as well. The guest then reads what the software renderer has drawn.
void gl_renderer_set_cpu_auth_dual(int on);
// Read the card's words row by row. Return 0 if the area isn't completely inside VRAM. The deferred version returns at once,
// and `out` is filled in when the render thread gets there.
int gl_renderer_fbo_peek(int x, int y, int w, int h, u16* out);
int gl_renderer_fbo_peek_deferred(int x, int y, int w, int h, u16* out);
struct GlVramDiff {
    u32 mismatches;
    int x0, y0, x1, y1; // bounding box of all mismatches
    int samples;
    struct {
        int x, y;
        u16 cpu, gpu;
    } sample[8];
};
// Compares the card's words with those in memory. Returns 0 if that isn't possible.
int gl_renderer_vram_diff(GlVramDiff* out);

// --- Drawing on a thread of its own ---
// Starts the render thread. The guest may run up to `max_frames` ahead of it, 1 to 8.
int gl_renderer_render_thread_start(int max_frames);
void gl_renderer_render_thread_stop();
int gl_renderer_render_thread_active();
void gl_renderer_render_thread_frame_boundary(); // call after each presented guest frame
void gl_renderer_render_thread_skip_picture();   // call after each guest frame that isn't presented
// Gives the context to the calling thread until the next frame boundary.
void gl_renderer_render_thread_sync(const char* name);
int gl_renderer_render_thread_measure(int on); // turns measuring on or off; returns the previous setting
void gl_renderer_render_thread_costs(GlFrameCosts* out);
// Writes JSON members without braces. Returns the same as snprintf.
int gl_renderer_render_thread_json(char* out, size_t size);

// --- The internal scale while running ---
// Turns dynamic resolution on or off. Returns the highest scale, or 0 if the scale can't change.
int gl_renderer_set_dynamic_resolution(int on);
int gl_renderer_dynamic_resolution_ceiling();
int gl_renderer_internal_scale_live_capable();
// Changes the scale to `level`. Returns 1 if the scale is `level`, or soon will be.
int gl_renderer_step_internal_scale_now(int level);
// Sets the scale, and the highest scale of dynamic resolution. Returns the new scale, or 0 on failure.
u32 gl_renderer_set_internal_scale_live(int scale);
void gl_renderer_dynres_stats(DynresStats* out);
void gl_renderer_host_ledger(HostLedger* out);

// --- Pictures wider than the console's ---
// Sets whether the 4:3 middle of wide pictures is copied instead of being drawn twice.
int gl_renderer_set_wide_fast(int on);
int gl_renderer_get_wide_fast();
void gl_renderer_note_wide_triangle_recovery(int kept);
u64 gl_renderer_wide_triangle_recovery_count();
// For measuring what wide pictures cost: 1 leaves them out, 2 only leaves out drawing into them.
void gl_renderer_set_ws_ablate(int level);
int gl_renderer_get_ws_ablate();

// --- Precise geometry ---
int gl_renderer_set_pgxp_depth(int on);
int gl_renderer_get_pgxp_depth();
int gl_renderer_set_pgxp_color_perspective(int on);
int gl_renderer_set_pgxp_seam(int mode); // 0 off, 1 fine, 2 wide
// If the mean depth rises by at least this much from one triangle to the next, a new picture has begun.
void gl_renderer_set_pgxp_depth_threshold(float rise);
// Returns whether the renderer uses the precise positions and depths of vertices.
int gl_renderer_pgxp_render_wanted();
void gl_renderer_pgxp_depth_clear_reasons(u64 out[5]);
void gl_renderer_pgxp_render_stats(u64* depth_triangles, u64* depth_clears, u64* seam_triangles);

int gl_renderer_projective_supported();
void gl_renderer_draw_projected_triangle(const ProjectedVertex triangle[3], const GpuShape& shape);

// --- Replaced textures and texture banks ---
void gl_renderer_set_texture_source(const GpuTextureSource* source); // must stay valid, or null for none
// Sets whether textures are replaced. While they are, VRAM in memory is kept exact, to find the replacements.
void gl_renderer_set_hd_texture_mode(int on);
void gl_renderer_clear_hd_texture_cache();
// Selects the texture bank for the textured draws that follow, or 0 for none.
int gl_renderer_select_texture_bank(u32 bank);
// Selects a texture bank in the same way, but takes palettes from VRAM.
int gl_renderer_select_texture_bank_live_clut(u32 bank);
int gl_renderer_texture_banks_supported();

// --- Diagnostics ---
enum GlCoherence : u8 { // what happened to VRAM
    COH_FLUSH = 1,
    COH_FILL,
    COH_COPY_SOURCE,
    COH_COPY,
    COH_DRAW,
    COH_PACK,
    COH_ENSURE,
    COH_PRESENT,
    COH_UPLOAD,
    COH_PEEK,
    COH_DIFF,
};
struct GlCoherenceEvent {
    u32 frame;
    GlCoherence kind;
    i16 x0, y0, x1, y1; // inclusive
};
bool gl_renderer_coh_arm(); // starts recording; keeps the last 65,536 events
u64 gl_renderer_coh_total();
int gl_renderer_coh_get(u64 sequence, GlCoherenceEvent* out);

// Why a batch ended: it was full, or the next triangle had another texture, blending mode and so on.
enum GlBatchEnd {
    END_TEXTURE,
    END_BLENDING,
    END_MASK,
    END_FILTER,
    END_BACKDROP,
    END_WINDOW,
    END_FULL,
    END_DEPTH,
    GL_BATCH_ENDS
};
struct GlBatchCounts {
    u64 batches;              // number of batches of textured triangles
    u64 ended[GL_BATCH_ENDS]; // number of batches for each reason
};
u64 gl_renderer_batch_diag(GlBatchCounts* out);
// Returns which places in the code ended batches, and how often.
int gl_renderer_batch_sites(int untextured, int* codes, u64* counts, int max);

struct GlPendingRects {
    int gpu_dirty; // the card has drawn something that memory lacks
    // `uploads` is a number of rectangles, and `packs` is 1 if there are any. The arrays are x0, y0, x1, y1 around them.
    int uploads, up[4], packs, pack[4];
};
void gl_renderer_diag(GlPendingRects* out);
void gl_renderer_scene_prim_counts(u64* all, u64* textured);

struct GlScaleInfo {
    i32 requested_scale, out_scale, gl_max_scale, gl_max_dim;
    i32 gl_clamp_reason; // bits: 1 texture limit, 2 memory budget
    i32 gl_alloc_retries, gl_budget_mib;
    i32 fbo_w, fbo_h, hr_scale;
    // 1 if only the displayed columns are drawn at the scale. The fields that begin with hires_ describe them.
    i32 windowed;
    i32 hires_window_x, hires_window_w, hires_fbo_w, hires_fbo_h;
    i32 hires_window_grows, hires_window_tiles, hires_window_mib;
    i32 alloc_scale;
};
int gl_renderer_scale_info(GlScaleInfo* out); // returns 1 if the renderer works
// Returns totals of what was uploaded from memory to the card.
void gl_renderer_runtime_diag(GlUploadCosts* out);
