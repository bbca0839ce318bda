// Draws rectangles, either in one color or with a rectangle of texels, which is stretched if its size differs.
#include "runtime/render/soft_local.h"

namespace {

// A rectangle in canvas pixels.
struct Area {
    int x, y, w, h;
};

} // namespace

static Area area_on(const Canvas& canvas, const GpuCorner& first, const GpuCorner& beyond) {
    const int left = canvas.map_x(first.x), top = canvas.map_y(first.y);
    return {left, top, canvas.map_x(beyond.x) - left, canvas.map_y(beyond.y) - top};
}

// Draws the part of the area that is inside the clip rectangle. Calls complete(span, row within the area) for each span, to add
// what the painter needs.
template <typename Complete>
static void draw_area(const Canvas& canvas, const Area& area, Painter& painter, Complete complete) {
    const int x0 = std::max(area.x, canvas.x1), x1 = std::min(area.x + area.w, canvas.x2 + 1);
    const int y0 = std::max(area.y, canvas.y1), y1 = std::min(area.y + area.h, canvas.y2 + 1);
    if (x0 >= x1 || y0 >= y1) return;
    painter.canvas = &canvas;
    for (int y = y0; y < y1; y++) {
        if (painter.spans.full()) soft_paint_spans(painter);
        complete(painter.spans.add(canvas.row(y), y, x0, x1), y - area.y);
    }
    soft_paint_spans(painter);
    if (canvas.kind == Canvas::VRAM && g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rows(y0, y1 - y0);
}

static void draw_plain(const GpuShape& shape) {
    const GpuCorner &first = shape.corner[0], &beyond = shape.corner[1];
    Painter painter = painter_for_color(shape);
    for (const Canvas& canvas : soft_canvases(shape.rules.area)) {
        Area area = area_on(canvas, first, beyond);
        // A rectangle that clears the console's whole picture clears the margins of the wide one, too.
        if (canvas.kind == Canvas::WIDE && soft_covers_wide(first.x, beyond.x - first.x)) {
            area.x = canvas.x1;
            area.w = canvas.x2 + 1 - canvas.x1;
        }
        draw_area(canvas, area, painter, [](Span&, int) {});
    }
}

void soft_rectangle(const GpuShape& shape) {
    const GpuCorner &first = shape.corner[0], &beyond = shape.corner[1];
    if (!shape.textured) return draw_plain(shape);
    const int columns = beyond.u - first.u, rows = beyond.v - first.v;
    Painter painter = painter_for_texels(shape);
    painter.upright = true;
    if (shape.squeezed && !g_soft.filter) painter.sample = soft_sample_squeezed;
    for (const Canvas& canvas : soft_canvases(shape.rules.area)) {
        const Area area = area_on(canvas, first, beyond);
        if (area.w <= 0) continue;
        painter.planes.per_area = 1.0 / (double(area.w) * area.h);
        const Pair start = Pair{double(first.u), double(first.v)} + texels_moved(shape, canvas);
        painter.planes.set(UV, start * double(area.w) * double(area.h), area.x, area.y, Pair{double(columns) * area.h, 0},
                           Pair{0, double(rows) * area.w});
        painter.one_by_one = soft_draws_over_texture(canvas, painter.texture, first.x, first.y, beyond.x, beyond.y);

        constexpr int FRACTION = 48; // number of fractional bits, which leaves room for differences of more than 255 texels
        const auto fixed = [](double texels) { return u64(i64(texels * double(i64(1) << FRACTION))) << (56 - FRACTION); };
        const u64 step = fixed(double(columns) / area.w), step_down = fixed(double(rows) / area.h);
        const u64 left = fixed(start[0] + NUDGE) + step * u64(std::max(canvas.x1 - area.x, 0)), top = fixed(start[1] + NUDGE);
        u64 last_row = ~u64(0);
        draw_area(canvas, area, painter, [&](Span& span, int i) {
            const u64 row = (top + step_down * u64(i)) >> 56;
            span.walks[UV] = {FixedPair{left, row << 56}, FixedPair{step, 0}};
            if (row == last_row && painter.spans.count > 1 && !g_soft.filter) painter.spans.repeat_texels();
            last_row = row;
        });
    }
}
