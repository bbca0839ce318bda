// The operations of GL_BACKEND (runtime/render/backend.h). The render thread's records are carried out through them too.
#pragma once

#include "common/types.h"
#include "runtime/render/backend.h"

extern const GpuBackend GL_BACKEND;    // draws
extern const GpuBackend GL_RT_BACKEND; // writes down what the render thread is to draw

// gl_context.cpp
void glb_init(u16* vram);
void glb_set_scale(int scale);
int glb_scale();

// gl_state.cpp
int glb_set_texture_filter(int mode);
int glb_texture_filter();
void glb_set_semi_transparency(int enabled, int mode);
void glb_set_mask_bits(int set_mask, int check_mask);
void glb_set_texture_window(u32 word);
void glb_set_color_modulation(u8 r, u8 g, u8 b, int raw);
void glb_set_precise_triangle(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2);
void glb_set_perspective_triangle(int enable, float w0, float w1, float w2);
void glb_set_depth_triangle(int enable, float z0, float z1, float z2);
void glb_set_dither(int enable);
void glb_set_draw_area(int x1, int y1, int x2, int y2);
void glb_set_draw_offset(int x, int y);

// gl_copy.cpp
void glb_fill_rect(int x, int y, int w, int h, u16 color);
void glb_copy_rect(int sx, int sy, int dx, int dy, int w, int h);

// gl_flat.cpp
void glb_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color);
void glb_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2);
void glb_draw_flat_rect(int x, int y, int w, int h, u16 color);
void glb_draw_line(int x0, int y0, int x1, int y1, u16 color);
void glb_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1);

// gl_textured.cpp
void glb_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                                u16 clut_x, u16 clut_y, u16 texpage);
void glb_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                       int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw);
void glb_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage);
void glb_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                   u16 texpage);

// gl_vram.cpp
u32 glb_render_display(u32* out, u32 pitch, int x, int y, int w, int h);
u32 glb_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h);
void glb_vram_write(int x, int y, u16 value);
u16 glb_vram_read(int x, int y);
void glb_vram_transfer_in(int x, int y, int w, int h, const u16* src);
void glb_vram_transfer_out(int x, int y, int w, int h, u16* dst);

// gl_wide.cpp
void glb_wide_configure(int width, int margin);
void glb_wide_set_view(int enabled, int shift, int pad_left, int pad_right);
void* glb_wide_set_target(int key);
void glb_wide_disable_target();
void glb_wide_clear(int key, int y, int h, u16 color);
void glb_wide_clear_margins(int key, int y, int h, u16 color, int sides);
u32 glb_render_wide_display(u32* out, u32 pitch, int key, int y, int h);
u32 glb_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key);
void glb_wide_feedback_rect(int key, int sx, int sy, int dx, int dy, int w, int h, u8 r, u8 g, u8 b, int raw, int semi_mode);
