// Draws triangles. The right end of each row and the whole bottom row are left out, so that adjacent triangles share no pixel.
// This file finds the sides of a triangle, and soft_span_stages.h draws the rows between them.
#include "runtime/render/soft_local.h"

#include <algorithm>
#include <utility>

namespace {

struct Corner {
    int x, y;
    const Pair* at; // the corner's attributes
};

} // namespace

// --- One triangle on one canvas ---

// Sets a side to row y of the edge between two corners.
static void set_side(Side& side, const Corner& from, const Corner& to, int y) {
    const i64 dx = to.x - from.x, dy = to.y - from.y;
    const i64 round_out = dx < 0 ? -(dy - 1) : dx > 0 ? dy - 1 : 0;
    side.step = i64(double((dx << 32) + round_out) / double(dy));
    side.x = (i64(from.x) << 32) + side.step * (y - from.y) + (i64(1) << 32) - 2048;
}

// Sets up the attributes from FIRST to END - 1. `area` is twice the area of the triangle.
template <int FIRST, int END>
static void set_planes(Planes& planes, const Corner& a, const Corner& b, const Corner& c, i64 area) {
    const double x1 = b.x - a.x, y1 = b.y - a.y, x2 = c.x - a.x, y2 = c.y - a.y;
    planes.per_area = 1.0 / double(area);
    for (int i = FIRST; i < END; i++) {
        const Pair to_b = b.at[i] - a.at[i], to_c = c.at[i] - a.at[i];
        planes.set(i, a.at[i] * double(area), a.x, a.y, to_b * y2 - to_c * y1, to_c * x1 - to_b * x2);
    }
}

// Draws a triangle, interpolating the attributes from FIRST to END - 1.
template <int FIRST, int END> static void rasterise(const Corner corners[3], Painter& painter) {
    const Corner *top = &corners[0], *middle = &corners[1], *bottom = &corners[2];
    if (middle->y < top->y) std::swap(middle, top);
    if (bottom->y < middle->y) std::swap(bottom, middle);
    if (middle->y < top->y) std::swap(middle, top);

    const Canvas& canvas = *painter.canvas;
    const int first = std::max(top->y, canvas.y1), end = std::min(bottom->y, canvas.y2 + 1);
    const i64 area = i64(middle->x - top->x) * (bottom->y - top->y) - i64(bottom->x - top->x) * (middle->y - top->y);
    if (first >= end || area == 0) return;
    set_planes<FIRST, END>(painter.planes, *top, *middle, *bottom, area);

    Side sides[2]; // left, right
    const bool middle_is_right = area > 0;
    Side &long_side = sides[middle_is_right ? 0 : 1], &short_side = sides[middle_is_right ? 1 : 0];
    set_side(long_side, *top, *bottom, first);
    const int turn = std::clamp(middle->y, first, end);
    if (first < turn) {
        set_side(short_side, *top, *middle, first);
        painter.add_rows(painter, sides, first, turn);
        long_side.advance(turn - first);
    }
    if (turn < end) {
        set_side(short_side, *middle, *bottom, turn);
        painter.add_rows(painter, sides, turn, end);
    }
    soft_paint_spans(painter);
    if (canvas.kind == Canvas::VRAM && g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rows(first, end - first);
}

static int round_precise(i32 position, int scale) {
    const i64 scaled = i64(position) * scale;
    return int(scaled >= 0 ? (scaled + 32768) >> 16 : -((32768 - scaled) >> 16));
}

template <int FIRST, int END> static void draw(const GpuShape& shape, Pair at[3][ATTRIBUTES], Painter&& painter) {
    constexpr bool TEXTURED = FIRST == UV && END > UV;
    painter.perspective = TEXTURED && shape.perspective;
    for (const Canvas& canvas : soft_canvases(shape.rules.area)) {
        Corner mapped[3];
        const Pair moved = TEXTURED ? texels_moved(shape, canvas) : Pair{};
        for (int i = 0; i < 3; i++) {
            const GpuCorner& corner = shape.corner[i];
            if (TEXTURED) at[i][UV] = Pair{double(corner.u), double(corner.v)} + moved;
            if (painter.perspective) at[i][WEIGHTED_UV] = at[i][UV] * at[i][WEIGHT];
            if (shape.exact && canvas.kind != Canvas::VRAM && canvas.stretch == 1) // backdrops are stretched by whole pixels
                mapped[i] = {round_precise(corner.exact_x, canvas.scale) + canvas.shift * canvas.scale,
                             round_precise(corner.exact_y, canvas.scale), at[i]};
            else
                mapped[i] = {canvas.map_x(corner.x), canvas.map_y(corner.y), at[i]};
        }
        if (TEXTURED) {
            const auto [left, right] = std::minmax({mapped[0].x, mapped[1].x, mapped[2].x});
            const auto [top, bottom] = std::minmax({mapped[0].y, mapped[1].y, mapped[2].y});
            painter.one_by_one = soft_draws_over_texture(canvas, painter.texture, left, top, right, bottom);
        }
        painter.canvas = &canvas;
        if (painter.perspective)
            rasterise<UV, ATTRIBUTES>(mapped, painter);
        else
            rasterise<FIRST, END>(mapped, painter);
    }
}

static void set_color(Pair at[ATTRIBUTES], u32 color) {
    constexpr double HALF = 0.5; // rounds to the nearest shade
    at[RED_GREEN] = Pair{double(color & 255), double(color >> 8 & 255)} + HALF;
    at[BLUE] = Pair{double(color >> 16 & 255), 0} + HALF;
}

static bool has_area(const GpuShape& shape) {
    const GpuCorner &a = shape.corner[0], &b = shape.corner[1], &c = shape.corner[2];
    return i64(b.x - a.x) * (c.y - a.y) != i64(c.x - a.x) * (b.y - a.y);
}

void soft_triangle(const GpuShape& shape) {
    Pair at[3][ATTRIBUTES];
    if (shape.shaded || shape.perspective) // all attributes are interpolated then
        for (int i = 0; i < 3; i++) set_color(at[i], shape.corner[i].color);
    if (!shape.textured)
        return shape.shaded ? draw<RED_GREEN, WALKS>(shape, at, painter_for_colors(shape))
                            : draw<UV, UV>(shape, at, painter_for_color(shape));
    if (!has_area(shape)) return;
    if (shape.perspective)
        for (int i = 0; i < 3; i++) at[i][WEIGHT] = Pair{} + double(shape.corner[i].weight);
    if (shape.shaded && !shape.raw)
        draw<UV, WALKS>(shape, at, painter_for_shaded_texels(shape));
    else
        draw<UV, RED_GREEN>(shape, at, painter_for_texels(shape));
}
