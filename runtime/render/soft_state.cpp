// Settings of the software renderer, and the canvases that its primitives are drawn into.
#include "runtime/render/soft_local.h"

#include <algorithm>
#include <cstdlib>

constinit SoftRenderer g_soft{};

// Also called whenever the guest resets the chip. It must not change the player's settings, which are the scale and the filter.
void sw_renderer_init(u16* vram) {
    g_soft.vram = vram;
    sw_set_avx2(1);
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
    g_soft.filter = g_soft.filter_wanted && !g_soft.faithful;
}

int sw_faithful_authority() { return g_soft.faithful; }

int sw_set_texture_filter(int mode) {
    g_soft.filter_wanted = mode != 0;
    g_soft.filter = g_soft.filter_wanted && !g_soft.faithful;
    return g_soft.filter;
}

int sw_texture_filter() { return g_soft.filter; }

Canvases soft_canvases(const VramRect& area) {
    const int s = g_soft.scale, x1 = area.x0, y1 = area.y0, x2 = area.x1, y2 = area.y1;
    Canvases canvases;
    canvases.list[0] = {Canvas::VRAM, g_soft.vram, VRAM_W, 1, 0, x1, y1, x2, y2};
    canvases.count = 1;
    if (g_soft.hires)
        canvases.list[canvases.count++] = {Canvas::HIRES, g_soft.hires,     VRAM_W * s,      s, 0, x1 * s,
                                           y1 * s,        (x2 + 1) * s - 1, (y2 + 1) * s - 1};
    if (soft_wide_canvas(area, &canvases.list[canvases.count])) canvases.count++;
    return canvases;
}

void sw_draw(const GpuShape& shape) {
    if (g_soft.faithful && (shape.exact || shape.perspective)) {
        GpuShape plain = shape;
        plain.exact = plain.perspective = false;
        return sw_draw(plain);
    }
    switch (shape.kind) {
    case GpuShape::TRIANGLE: return soft_triangle(shape);
    case GpuShape::RECTANGLE: return soft_rectangle(shape);
    case GpuShape::LINE: return soft_line(shape);
    }
}

const GpuBackend SW_BACKEND = {
    .name = "software",
    .init = sw_renderer_init,
    .set_scale = sw_renderer_set_scale,
    .scale = sw_renderer_scale,
    .set_texture_filter = sw_set_texture_filter,
    .texture_filter = sw_texture_filter,
    .fill_rect = sw_fill_rect,
    .copy_rect = sw_copy_rect,
    .draw = sw_draw,
    .render_display = sw_render_display,
    .render_display_hires = sw_render_display_hires,
    .vram_read = sw_vram_read,
    .vram_transfer_in = sw_vram_transfer_in,
    .vram_transfer_out = sw_vram_transfer_out,
    .wide_configure = sw_wide_configure,
    .wide_set_view = sw_wide_set_view,
    .wide_set_target = sw_wide_set_target,
    .wide_disable_target = sw_wide_disable_target,
    .wide_clear = sw_wide_clear,
    .wide_clear_margins = sw_wide_clear_margins,
    .render_wide_display = sw_render_wide_display,
    .wide_dump_full = sw_wide_dump_full,
    .hd_texture_note = nullptr,
    .vram_upload_open = nullptr,
    .wide_feedback_rect = sw_wide_feedback_rect,
};
