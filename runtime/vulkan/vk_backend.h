// The operations of VK_BACKEND; runtime/render/backend.h says what each does.
#pragma once

#include "common/types.h"

void vkb_set_semi_transparency(int enabled, int mode);
void vkb_set_mask_bits(int set_mask, int check_mask);
void vkb_set_dither(int enable);
void vkb_set_texture_window(u32 word);
void vkb_set_color_modulation(u8 r, u8 g, u8 b, int raw);
void vkb_set_precise_triangle(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2);
void vkb_set_perspective_triangle(int enable, float w0, float w1, float w2);
void vkb_set_draw_area(int x1, int y1, int x2, int y2);
int vkb_set_texture_filter(int mode);
int vkb_texture_filter();

void vkb_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color);
void vkb_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2);
void vkb_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                                u16 clut_x, u16 clut_y, u16 texpage);
void vkb_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                       int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw);
void vkb_draw_flat_rect(int x, int y, int w, int h, u16 color);
void vkb_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage);
void vkb_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                   u16 texpage);
void vkb_draw_line(int x0, int y0, int x1, int y1, u16 color);
void vkb_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1);

void vkb_fill_rect(int x, int y, int w, int h, u16 color);
void vkb_copy_rect(int sx, int sy, int dx, int dy, int w, int h);
void vkb_vram_write(int x, int y, u16 value);
void vkb_vram_transfer_in(int x, int y, int w, int h, const u16* src);

u32 vkb_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h);
u32 vkb_render_wide_display(u32* out, u32 pitch, int key, int y, int h);

void vkb_wide_configure(int width, int margin);
void vkb_wide_set_view(int enabled, int shift, int pad_left, int pad_right);
void* vkb_wide_set_target(int base_x);
void vkb_wide_disable_target();
void vkb_wide_clear(int base_x, int y, int h, u16 color);
void vkb_wide_clear_margins(int base_x, int y, int h, u16 color, int sides);
