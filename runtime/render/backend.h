// What draws: one table of operations for each renderer, and the gr_ functions through which the picture chip
// reaches the selected one. An operation that a table leaves null is skipped and answers 0.
//
// Coordinates are VRAM pixels with the drawing offset added; primitives may reach beyond VRAM. 15-bit colours
// are VRAM pixels (red lowest, mask bit 15), 24-bit colours 0xBBGGRR. texpage: page x / 64 in bits 0-3, lower
// half of VRAM bit 4, blending 5-6, colours 7-8, and TEXPAGE_SQUEEZED. clut_x is in pixels.
#pragma once

#include "common/types.h"

// In a rectangle with more columns of texels than of pixels, those that would be left out are mixed into their neighbours: so
// letters keep all their strokes.
constexpr u16 TEXPAGE_SQUEEZED = 0x8000;
constexpr u16 TEXPAGE_UPRIGHT = 0x4000; // a triangle is half of what would be drawn as a rectangle, and shows the same texels

// clang-format off
struct GpuBackend {
    const char* name;
    void (*init)(u16* vram);
    void (*set_scale)(int scale);
    int (*scale)();
    int (*set_texture_filter)(int mode);
    int (*texture_filter)();
    void (*set_semi_transparency)(int enabled, int mode);
    void (*set_mask_bits)(int set_mask, int check_mask);
    void (*set_texture_window)(u32 word);
    void (*set_color_modulation)(u8 r, u8 g, u8 b, int raw); // 128 is neutral
    void (*set_precise_triangle)(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2); // 16.16, next triangle
    void (*set_perspective_triangle)(int enable, float w0, float w1, float w2);                // next triangle
    void (*set_dither)(int enable);
    void (*fill_rect)(int x, int y, int w, int h, u16 color);
    void (*copy_rect)(int sx, int sy, int dx, int dy, int w, int h);
    void (*draw_flat_triangle)(int x0, int y0, int x1, int y1, int x2, int y2, u16 color);
    void (*draw_gouraud_triangle)(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2);
    void (*draw_textured_triangle)(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1,
                                   int x2, int y2, int u2, int v2, u16 clut_x, u16 clut_y, u16 texpage);
    void (*draw_shaded_textured_triangle)(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1,
                                          int x2, int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage,
                                          int raw);
    void (*draw_flat_rect)(int x, int y, int w, int h, u16 color);
    void (*draw_textured_rect)(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage);
    void (*draw_textured_rect_scaled)(int x, int y, int w, int h, int u0, int v0, int u1, int v1,
                                      u16 clut_x, u16 clut_y, u16 texpage);
    void (*draw_line)(int x0, int y0, int x1, int y1, u16 color);
    void (*draw_shaded_line)(int x0, int y0, u16 c0, int x1, int y1, u16 c1);
    // Scan-out: 0xFFRRGGBB pixels, pitch in bytes; the result is the number of pixels written.
    u32 (*render_display)(u32* out, u32 pitch, int x, int y, int w, int h);
    u32 (*render_display_hires)(u32* out, u32 pitch, int x, int y, int w, int h); // at the internal scale
    void (*vram_write)(int x, int y, u16 value);
    u16 (*vram_read)(int x, int y);
    void (*vram_transfer_in)(int x, int y, int w, int h, const u16* src);
    void (*vram_transfer_out)(int x, int y, int w, int h, u16* dst);
    void (*set_draw_area)(int x1, int y1, int x2, int y2); // inclusive
    void (*get_draw_area)(int* x1, int* y1, int* x2, int* y2);
    void (*set_draw_offset)(int x, int y);
    // Wide surfaces: one canvas, wider than the console's picture, for each display buffer (key: its VRAM x).
    void (*wide_configure)(int width, int margin); // width 0 or less: off
    void (*wide_set_view)(int enabled, int shift, int pad_left, int pad_right);
    void* (*wide_set_target)(int key);
    void (*wide_disable_target)();
    void (*wide_clear)(int key, int y, int h, u16 color);
    void (*wide_clear_margins)(int key, int y, int h, u16 color, int sides); // bit 0 left, bit 1 right
    u32 (*render_wide_display)(u32* out, u32 pitch, int key, int y, int h);
    u32 (*wide_dump_full)(u32* out, u32 capacity, int* width, int* height, int key);
    void (*set_depth_triangle)(int enable, float z0, float z1, float z2); // next triangle
    void (*hd_texture_note)(int op, int a, int b, int c, int d, int e, int f);
    void (*vram_upload_open)(int open);
    void (*wide_feedback_rect)(int key, int sx, int sy, int dx, int dy, int w, int h, u8 r, u8 g, u8 b, int raw,
                               int semi_mode); // semi_mode below 0: no blending
};
// clang-format on

extern const GpuBackend SW_BACKEND;

struct ProjectedVertex {
    double x, y, w; // VRAM position times w, and w; the near plane is at 1
    double u, v;
    double r, g, b; // 0 to 1
};
// What a renderer may offer beyond the console's own operations: all of it or none.
struct GpuBackendExtras {
    int (*select_texture_bank)(u32 bank);           // for the textured draws that follow; 0 none
    int (*select_texture_bank_live_clut)(u32 bank); // palettes from VRAM
    void (*note_wide_triangle_recovery)(int kept);
    int (*wants_depth)();     // whether positions and depths of vertices are of any use
    int (*draws_projected)(); // now
    void (*draw_projected_triangle)(const ProjectedVertex triangle[3], u16 texpage, u16 clut_x, u16 clut_y, int raw, int semi,
                                    int perspective);
    // The corners of the next triangle in the world, as the geometry engine saw them.
    void (*note_triangle_source)(const u32 ids[3], const i32 seen[9], const i32 h[3], const i32 x[3], const i32 y[3]);
};

// --- choosing ---
enum { GR_SOFTWARE, GR_OPENGL, GR_VULKAN };
void gr_set_backend(int code);       // what isn't available falls back to software
int gr_backend();                    // what was really selected
const GpuBackendExtras* gr_extras(); // null: it has none
void gr_refresh_backend();           // the selected renderer has another table now
void gr_init(u16* vram);
void gr_finish(); // before looking at that VRAM, or changing it, without the functions below

// --- settings ---
void gr_set_scale(int scale);
int gr_wanted_scale(); // the one that was asked for; renderers may have to do with less
int gr_scale();
int gr_set_texture_filter(int mode);
int gr_texture_filter();
void gr_set_semi_transparency(int enabled, int mode);
void gr_set_mask_bits(int set_mask, int check_mask);
void gr_set_texture_window(u32 word);
void gr_set_color_modulation(u8 r, u8 g, u8 b, int raw);
void gr_set_precise_triangle(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2);
void gr_set_perspective_triangle(int enable, float w0, float w1, float w2);
void gr_set_depth_triangle(int enable, float z0, float z1, float z2);
void gr_set_dither(int enable);
void gr_set_draw_area(int x1, int y1, int x2, int y2);
void gr_get_draw_area(int* x1, int* y1, int* x2, int* y2);
void gr_set_draw_offset(int x, int y);

// --- drawing ---
void gr_fill_rect(int x, int y, int w, int h, u16 color);
void gr_copy_rect(int sx, int sy, int dx, int dy, int w, int h);
void gr_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color);
void gr_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2);
void gr_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                               u16 clut_x, u16 clut_y, u16 texpage);
void gr_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                      int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw);
void gr_draw_flat_rect(int x, int y, int w, int h, u16 color);
void gr_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage);
void gr_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                  u16 texpage);
void gr_draw_line(int x0, int y0, int x1, int y1, u16 color);
void gr_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1);

// --- video memory and scan-out ---
u32 gr_render_display(u32* out, u32 pitch, int x, int y, int w, int h);
u32 gr_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h);
void gr_vram_write(int x, int y, u16 value);
u16 gr_vram_read(int x, int y);
void gr_vram_transfer_in(int x, int y, int w, int h, const u16* src);
void gr_vram_transfer_out(int x, int y, int w, int h, u16* dst);
void gr_vram_upload_begin(int x, int y, int w, int h);
void gr_vram_upload_set_open(int open);

// --- wide surfaces ---
int gr_wide_supported();
void gr_wide_configure(int width, int margin);
void gr_wide_set_view(int enabled, int shift, int pad_left, int pad_right);
void* gr_wide_set_target(int key);
void gr_wide_disable_target();
void gr_wide_clear(int key, int y, int h, u16 color);
void gr_wide_clear_margins(int key, int y, int h, u16 color, int sides);
u32 gr_render_wide_display(u32* out, u32 pitch, int key, int y, int h);
u32 gr_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key);
void gr_wide_feedback_rect(int key, int sx, int sy, int dx, int dy, int w, int h, u8 r, u8 g, u8 b, int raw, int semi_mode);
