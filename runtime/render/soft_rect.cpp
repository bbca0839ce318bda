// Rectangles: in one colour, or showing a rectangle of texels, stretched where the sizes differ.
#include "runtime/render/soft_local.h"

namespace {

// In canvas pixels.
struct Area {
    int x, y, w, h;
};

} // namespace

static Area area_on(const Canvas& canvas, int x, int y, int w, int h) {
    const int left = canvas.map_x(x);
    return {left, canvas.map_y(y), canvas.map_x(x + w) - left, h * canvas.scale};
}

// Draws what lies inside the clip rectangle. complete(span, its row in the area) adds what the painter needs to know.
template <typename Complete>
static void draw_area(const Canvas& canvas, const Area& area, Painter& painter, Complete complete) {
    const int x0 = std::max(area.x, canvas.x1), x1 = std::min(area.x + area.w, canvas.x2 + 1);
    const int y0 = std::max(area.y, canvas.y1), y1 = std::min(area.y + area.h, canvas.y2 + 1);
    if (x0 >= x1 || y0 >= y1) return;
    painter.canvas = &canvas;
    for (int y = y0; y < y1; y++) {
        if (painter.spans.full()) soft_paint_spans(painter);
        complete(painter.spans.add(canvas.row(y), x0, x1), y - area.y);
    }
    soft_paint_spans(painter);
    if (canvas.kind == Canvas::VRAM && g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rows(y0, y1 - y0);
}

void sw_draw_flat_rect(int x, int y, int w, int h, u16 color) {
    Painter painter = painter_for_color(color);
    for (const Canvas& canvas : soft_canvases()) {
        Area area = area_on(canvas, x, y, w, h);
        // What clears the console's picture clears the margins of the wide one too.
        if (canvas.kind == Canvas::WIDE && soft_covers_wide(x, w)) {
            area.x = canvas.x1;
            area.w = canvas.x2 + 1 - canvas.x1;
        }
        draw_area(canvas, area, painter, [](Span&, int) {});
    }
}

void sw_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                  u16 texpage) {
    if (w <= 0 || h <= 0) return;
    Texture texture = soft_texture(texpage, clut_x, clut_y);
    if (g_soft.filter) soft_filter_rect(texture, u0, v0, u1, v1);
    Painter painter = painter_for_texels(texture, g_soft.raw_texture);
    painter.upright = true;
    if (texpage & TEXPAGE_SQUEEZED && !g_soft.filter) painter.sample = soft_sample_squeezed;
    for (const Canvas& canvas : soft_canvases()) {
        const Area area = area_on(canvas, x, y, w, h);
        if (area.w <= 0) continue;
        painter.planes.per_area = 1.0 / (double(area.w) * area.h);
        painter.planes.set(UV, Pair{double(u0), double(v0)} * double(area.w) * double(area.h), area.x, area.y,
                           Pair{double(u1 - u0) * area.h, 0}, Pair{0, double(v1 - v0) * area.w});
        painter.one_by_one = soft_draws_over_texture(canvas, texture, x, y, x + w, y + h);

        // Pixel j of a row shows texel column u0 + trunc(j * (u1 - u0) / width).
        constexpr int FRACTION = 48; // leaves room for differences beyond 255
        constexpr u64 ONE = u64(1) << 56, NUDGE = ONE >> 34;
        const u64 step = u64((i64(u1 - u0) << FRACTION) / area.w) << (56 - FRACTION);
        const u64 first = u64(u0) * ONE + (u1 < u0 ? ONE - NUDGE : NUDGE) + step * u64(std::max(canvas.x1 - area.x, 0));
        int last_row = -1;
        draw_area(canvas, area, painter, [&](Span& span, int i) {
            const int row = v0 + i * (v1 - v0) / area.h;
            span.walks[UV] = {FixedPair{first, u64(row) * ONE}, FixedPair{step, 0}};
            if (row == last_row && painter.spans.count > 1 && !g_soft.filter) painter.spans.repeat_texels();
            last_row = row;
        });
    }
}

void sw_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage) {
    sw_draw_textured_rect_scaled(x, y, w, h, u0, v0, u0 + w, v0 + h, clut_x, clut_y, texpage);
}
