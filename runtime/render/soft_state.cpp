// Settings of the software renderer, and the canvases that its primitives are drawn into.
#include "runtime/render/soft_local.h"

#include <algorithm>
#include <cstdlib>

constinit SoftRenderer g_soft{};

// The guest resets the chip as it likes; scale and filter are the player's and stay.
void sw_renderer_init(u16* vram) {
    g_soft.vram = vram;
    sw_set_avx2(1);
    g_soft.clip_x1 = g_soft.clip_y1 = 0;
    g_soft.clip_x2 = VRAM_W - 1;
    g_soft.clip_y2 = VRAM_H - 1;
    sw_set_semi_transparency(0, 0);
    sw_set_mask_bits(0, 0);
    sw_set_texture_window(0);
    sw_set_color_modulation(128, 128, 128, 0);
    soft_refresh_shadow();
}

void sw_renderer_set_scale(int scale) {
    std::free(g_soft.hires);
    g_soft.hires = nullptr;
    soft_wide_free();
    g_soft.scale = std::clamp(scale, 1, SW_MOST_SCALE);
    if (g_soft.scale == 1) return;
    g_soft.hires = static_cast<u16*>(std::calloc(size_t(VRAM_PIXELS) * g_soft.scale * g_soft.scale, sizeof(u16)));
    if (!g_soft.hires) g_soft.scale = 1;
    soft_refresh_shadow();
}

int sw_renderer_scale() { return g_soft.scale; }

void sw_set_faithful_authority(int on) {
    g_soft.faithful = on != 0;
    if (g_soft.faithful) g_soft.precise = g_soft.perspective = false;
    g_soft.filter = g_soft.filter_wanted && !g_soft.faithful;
}

int sw_faithful_authority() { return g_soft.faithful; }

int sw_set_texture_filter(int mode) {
    g_soft.filter_wanted = mode != 0;
    g_soft.filter = g_soft.filter_wanted && !g_soft.faithful;
    return g_soft.filter;
}

int sw_texture_filter() { return g_soft.filter; }

void sw_set_semi_transparency(int enabled, int mode) {
    g_soft.blend = enabled != 0;
    g_soft.blend_mode = mode & 3;
}

void sw_set_mask_bits(int set_mask, int check_mask) {
    g_soft.set_mask = set_mask != 0;
    g_soft.check_mask = check_mask != 0;
}

void sw_set_texture_window(u32 word) {
    g_soft.window_mask_x = word & 31;
    g_soft.window_mask_y = (word >> 5) & 31;
    g_soft.window_offset_x = (word >> 10) & 31;
    g_soft.window_offset_y = (word >> 15) & 31;
}

void sw_set_color_modulation(u8 r, u8 g, u8 b, int raw) {
    g_soft.modulation = u16(r >> 3 | g >> 3 << 5 | b >> 3 << 10);
    g_soft.raw_texture = raw != 0;
}

void sw_set_draw_area(int x1, int y1, int x2, int y2) {
    g_soft.clip_x1 = std::clamp(x1, 0, VRAM_W - 1);
    g_soft.clip_y1 = std::clamp(y1, 0, VRAM_H - 1);
    g_soft.clip_x2 = std::clamp(x2, 0, VRAM_W - 1);
    g_soft.clip_y2 = std::clamp(y2, 0, VRAM_H - 1);
}

void sw_get_draw_area(int* x1, int* y1, int* x2, int* y2) {
    *x1 = g_soft.clip_x1;
    *y1 = g_soft.clip_y1;
    *x2 = g_soft.clip_x2;
    *y2 = g_soft.clip_y2;
}

void sw_set_draw_offset(int, int) {} // comes added to every vertex

void sw_set_precise_triangle(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2) {
    const i32 x[] = {x0, x1, x2}, y[] = {y0, y1, y2};
    std::copy(x, x + 3, g_soft.precise_x);
    std::copy(y, y + 3, g_soft.precise_y);
    g_soft.precise = enable && !g_soft.faithful;
}

void sw_set_perspective_triangle(int enable, float w0, float w1, float w2) {
    const float weights[] = {w0, w1, w2};
    std::copy(weights, weights + 3, g_soft.weight);
    const bool usable = enable && w0 > 0 && w1 > 0 && w2 > 0;
    g_soft.perspective_triangles += usable;
    g_soft.perspective = usable && !g_soft.faithful;
}

int sw_perspective_triangle_count() { return g_soft.perspective_triangles; }

Canvases soft_canvases() {
    const int s = g_soft.scale, x1 = g_soft.clip_x1, y1 = g_soft.clip_y1, x2 = g_soft.clip_x2, y2 = g_soft.clip_y2;
    Canvases canvases;
    canvases.list[0] = {Canvas::VRAM, g_soft.vram, VRAM_W, 1, 0, x1, y1, x2, y2};
    canvases.count = 1;
    if (g_soft.hires)
        canvases.list[canvases.count++] = {Canvas::HIRES, g_soft.hires,     VRAM_W * s,      s, 0, x1 * s,
                                           y1 * s,        (x2 + 1) * s - 1, (y2 + 1) * s - 1};
    if (soft_wide_canvas(&canvases.list[canvases.count])) canvases.count++;
    return canvases;
}

const GpuBackend SW_BACKEND = {
    .name = "software",
    .init = sw_renderer_init,
    .set_scale = sw_renderer_set_scale,
    .scale = sw_renderer_scale,
    .set_texture_filter = sw_set_texture_filter,
    .texture_filter = sw_texture_filter,
    .set_semi_transparency = sw_set_semi_transparency,
    .set_mask_bits = sw_set_mask_bits,
    .set_texture_window = sw_set_texture_window,
    .set_color_modulation = sw_set_color_modulation,
    .set_precise_triangle = sw_set_precise_triangle,
    .set_perspective_triangle = sw_set_perspective_triangle,
    .set_dither = nullptr, // draws without dithering
    .fill_rect = sw_fill_rect,
    .copy_rect = sw_copy_rect,
    .draw_flat_triangle = sw_draw_flat_triangle,
    .draw_gouraud_triangle = sw_draw_gouraud_triangle,
    .draw_textured_triangle = sw_draw_textured_triangle,
    .draw_shaded_textured_triangle = sw_draw_shaded_textured_triangle,
    .draw_flat_rect = sw_draw_flat_rect,
    .draw_textured_rect = sw_draw_textured_rect,
    .draw_textured_rect_scaled = sw_draw_textured_rect_scaled,
    .draw_line = sw_draw_line,
    .draw_shaded_line = sw_draw_shaded_line,
    .render_display = sw_render_display,
    .render_display_hires = sw_render_display_hires,
    .vram_write = sw_vram_write,
    .vram_read = sw_vram_read,
    .vram_transfer_in = sw_vram_transfer_in,
    .vram_transfer_out = sw_vram_transfer_out,
    .set_draw_area = sw_set_draw_area,
    .get_draw_area = sw_get_draw_area,
    .set_draw_offset = sw_set_draw_offset,
    .wide_configure = sw_wide_configure,
    .wide_set_view = sw_wide_set_view,
    .wide_set_target = sw_wide_set_target,
    .wide_disable_target = sw_wide_disable_target,
    .wide_clear = sw_wide_clear,
    .wide_clear_margins = sw_wide_clear_margins,
    .render_wide_display = sw_render_wide_display,
    .wide_dump_full = sw_wide_dump_full,
    .set_depth_triangle = nullptr,
    .hd_texture_note = nullptr,
    .vram_upload_open = nullptr,
    .wide_feedback_rect = sw_wide_feedback_rect,
};
