// The software renderer: the reference for what every primitive looks like, and the other renderers' model of
// VRAM. Shapes and texels are the console's, to the pixel; shades are coarser: 5 bits a channel from the corners on, and no
// dithering. SW_BACKEND (backend.h) lists its operations; these are the calls that renderers make beside or past
// that table.
#pragma once

#include "runtime/render/backend.h"

void sw_renderer_init(u16* vram);
constexpr int SW_MOST_SCALE = 4;
void sw_renderer_set_scale(int scale); // above 1 a larger shadow of VRAM is drawn as well
int sw_renderer_scale();
int sw_set_avx2(int on); // only where the processor has it; answers what is in effect

// Faithful authority: no filtering, no sub-pixel or perspective data. Others turn it on around draws that
// must leave exactly what the console would.
void sw_set_faithful_authority(int on);
int sw_faithful_authority();
int sw_set_texture_filter(int mode); // answers what is in effect
int sw_texture_filter();

void sw_set_semi_transparency(int enabled, int mode);
void sw_set_mask_bits(int set_mask, int check_mask);
void sw_set_texture_window(u32 word);
void sw_set_color_modulation(u8 r, u8 g, u8 b, int raw);
void sw_set_draw_area(int x1, int y1, int x2, int y2);
void sw_get_draw_area(int* x1, int* y1, int* x2, int* y2);
void sw_set_draw_offset(int x, int y);
void sw_set_precise_triangle(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2);
void sw_set_perspective_triangle(int enable, float w0, float w1, float w2);
int sw_perspective_triangle_count();

void sw_fill_rect(int x, int y, int w, int h, u16 value);
void sw_copy_rect(int sx, int sy, int dx, int dy, int w, int h);
void sw_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color);
void sw_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2);
void sw_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                               u16 clut_x, u16 clut_y, u16 texpage);
void sw_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                      int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw);
void sw_draw_flat_rect(int x, int y, int w, int h, u16 color);
void sw_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage);
void sw_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                  u16 texpage);
void sw_draw_line(int x0, int y0, int x1, int y1, u16 color);
void sw_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1);

void sw_vram_write(int x, int y, u16 value);
u16 sw_vram_read(int x, int y);
void sw_vram_transfer_in(int x, int y, int w, int h, const u16* src);
void sw_vram_transfer_out(int x, int y, int w, int h, u16* dst);
u32 sw_render_display(u32* out, u32 pitch, int x, int y, int w, int h);
u32 sw_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h);

void sw_wide_configure(int width, int margin);
void sw_wide_set_view(int enabled, int shift, int pad_left, int pad_right);
void* sw_wide_set_target(int key);
void sw_wide_disable_target();
void sw_wide_clear(int key, int y, int h, u16 color);
void sw_wide_clear_margins(int key, int y, int h, u16 color, int sides);
u32 sw_render_wide_display(u32* out, u32 pitch, int key, int y, int h);
u32 sw_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key);
void sw_wide_feedback_rect(int key, int sx, int sy, int dx, int dy, int w, int h, u8 r, u8 g, u8 b, int raw, int semi_mode);
int sw_wide_width();

struct TexelRange {
    int low, high;

    // Coordinates that leave a block of 256 texels wrap somewhere inside the primitive: every texel may be reached.
    TexelRange in_page() const { return low >> 8 == high >> 8 ? TexelRange{low & 255, high & 255} : TexelRange{0, 255}; }
};
// Texture rectangle (u min, v min, u max, v max) that a primitive's sampling stays within. Its coordinates may run on beyond
// 255: they are kept within the limits first, and wrap then. So a filter doesn't meet the page's other end.
struct TextureLimits {
    int u_min, v_min, u_max, v_max;

    TextureLimits in_page() const {
        const TexelRange u = TexelRange{u_min, u_max}.in_page(), v = TexelRange{v_min, v_max}.in_page();
        return {u.low, v.low, u.high, v.high};
    }
};
inline TexelRange sw_texel_range(int low, int high, int direction) { // of one axis; 0: it runs both ways
    // The last texel towards which a coordinate runs is where the neighbouring primitive starts: never drawn.
    if (low < high && direction > 0) high--;
    if (low < high && direction < 0) low++;
    return {low, high};
}
// In their page.
TextureLimits sw_tri_uv_limits(const int x[3], const int y[3], const int u[3], const int v[3], bool perspective);
TextureLimits sw_rect_uv_limits(int u0, int v0, int u1, int v1);
