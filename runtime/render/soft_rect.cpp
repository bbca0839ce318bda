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
static void draw_area(const Canvas& canvas, const Area& area, const Painter& painter, Complete complete) {
    const int x0 = std::max(area.x, canvas.x1), x1 = std::min(area.x + area.w, canvas.x2 + 1);
    const int y0 = std::max(area.y, canvas.y1), y1 = std::min(area.y + area.h, canvas.y2 + 1);
    if (x0 >= x1 || y0 >= y1) return;
    g_spans.canvas = &canvas;
    for (int y = y0; y < y1; y++) {
        if (g_spans.full()) soft_paint_spans(painter);
        complete(g_spans.add(canvas.row(y), x0, x1), y - area.y);
    }
    soft_paint_spans(painter);
    if (canvas.kind == Canvas::VRAM && g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rows(y0, y1 - y0);
}

void sw_draw_flat_rect(int x, int y, int w, int h, u16 color) {
    const Painter painter = painter_for_color(color);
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

// The rectangle of texels that is shown, and the area where it is.
static struct {
    int u0, v0, u1, v1;
    Area area;
} s_picture;

// The sampling stage for filtering.
static void sample_filtered(const Painter& painter) {
    const auto& p = s_picture;
    const float bias = filter_bias(g_spans.canvas->scale);
    for (const Span& span : g_spans) {
        const int y = g_spans.canvas->y_of(span.row);
        const float v = float(p.v1 - p.v0) * float(y - p.area.y) / float(p.area.h) + float(p.v0);
        u16* out = g_buffers.texels + span.start;
        for (int x = span.x0; x < span.x1; x++) {
            const float u = float(p.u1 - p.u0) * float(x - p.area.x) / float(p.area.w) + float(p.u0);
            *out++ = soft_texel_filtered(painter.texture, u + bias, v + bias);
        }
    }
}

void sw_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                  u16 texpage) {
    if (w <= 0 || h <= 0) return;
    Painter painter = painter_for_texels(soft_texture(texpage, clut_x, clut_y), g_soft.raw_texture);
    painter.upright = true;
    if (g_soft.filter) {
        g_soft.texture_limits = sw_rect_uv_limits(u0, v0, u1, v1);
        painter.sample = sample_filtered;
    }
    for (const Canvas& canvas : soft_canvases()) {
        const Area area = area_on(canvas, x, y, w, h);
        if (area.w <= 0) continue;
        s_picture = {u0, v0, u1, v1, area};
        painter.one_by_one = soft_draws_over_texture(canvas, painter.texture, x, y, x + w, y + h);

        // Pixel j of a row shows texel column u0 + trunc(j * (u1 - u0) / width).
        constexpr int FRACTION = 48; // leaves room for differences beyond 255
        constexpr u64 ONE = u64(1) << 56, NUDGE = ONE >> 34;
        const u64 step = u64((i64(u1 - u0) << FRACTION) / area.w) << (56 - FRACTION);
        const u64 first = u64(u0) * ONE + (u1 < u0 ? ONE - NUDGE : NUDGE) + step * u64(std::max(canvas.x1 - area.x, 0));
        int last_row = -1;
        draw_area(canvas, area, painter, [&](Span& span, int i) {
            const int row = v0 + i * (v1 - v0) / area.h;
            span.walks[UV] = {FixedPair{first, u64(row) * ONE}, FixedPair{step, 0}};
            if (row == last_row && g_spans.count > 1 && !g_soft.filter) g_spans.repeat_texels();
            last_row = row;
        });
    }
}

void sw_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage) {
    sw_draw_textured_rect_scaled(x, y, w, h, u0, v0, u0 + w, v0 + h, clut_x, clut_y, texpage);
}
