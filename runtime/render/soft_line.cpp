// Draws lines, either in one color or shaded from one end to the other.
#include "runtime/render/soft_local.h"

#include <cstdlib>

namespace {

struct Point {
    int x, y;
};

} // namespace

// Calls plot(point, number) for every point from one end to the other, including both ends. Numbers start at 0.
template <typename Plot> static void walk_line(Point from, Point to, Plot plot) {
    const int dx = std::abs(to.x - from.x), dy = -std::abs(to.y - from.y);
    const int step_x = from.x < to.x ? 1 : -1, step_y = from.y < to.y ? 1 : -1;
    int error = dx + dy;
    for (int number = 0;; number++) {
        plot(from, number);
        if (from.x == to.x && from.y == to.y) return;
        const int doubled = 2 * error;
        if (doubled > dy || (doubled == dy && dx >= -dy)) {
            error += dy;
            from.x += step_x;
        }
        if (doubled <= dx) {
            error += dx;
            from.y += step_y;
        }
    }
}

static void plot(u16* pixel, u16 color, const GpuRules& rules) {
    const u32 back = *pixel;
    if (rules.mask.check && (back & MASK_BIT)) return;
    const u32 value = rules.blending < 0 ? color : blend_colors<u32>(rules.blending, back & 0x7FFF, color);
    *pixel = u16(value | (rules.mask.set ? MASK_BIT : 0));
}

// Draws a native pixel, which is a square of pixels on a scaled canvas.
static void plot_square(const Canvas& canvas, Point point, u16 color, const GpuRules& rules) {
    const int x = canvas.map_x(point.x), y = canvas.map_y(point.y);
    if (x < canvas.x1 || x > canvas.x2 || y < canvas.y1 || y > canvas.y2) return;
    u16* row = canvas.pixels + size_t(y) * canvas.stride + x;
    for (int i = 0; i < canvas.scale; i++, row += canvas.stride)
        for (int j = 0; j < canvas.scale; j++) plot(row + j, color, rules);
}

void soft_line(const GpuShape& shape) {
    // The console draws lines from left to right, which matters where they pass halfway between two pixels.
    const bool leftward = shape.corner[1].x < shape.corner[0].x;
    const GpuCorner &left = shape.corner[leftward], &right = shape.corner[!leftward];
    const Point from = {left.x, left.y}, to = {right.x, right.y};
    const u32 first = shape.shaded ? left.color : shape.corner[0].color, last = shape.shaded ? right.color : first;
    const int steps = std::max({std::abs(to.x - from.x), std::abs(to.y - from.y), 1});
    const auto color_at = [&](Point at, int number) {
        if (first == last && !shape.rules.dither) return color15(first);
        const int dither = shape.rules.dither ? dithering(at.x, at.y) : 0;
        const auto channel = [&](int i) {
            const int a = first >> 8 * i & 255, b = last >> 8 * i & 255;
            const int value = (2 * (a * (steps - number) + b * number) + steps) / (2 * steps) + dither;
            return std::clamp(value, 0, 255) >> 3 << 5 * i;
        };
        return u16(channel(0) | channel(1) | channel(2));
    };
    for (const Canvas& canvas : soft_canvases(shape.rules.area))
        walk_line(from, to, [&](Point point, int number) { plot_square(canvas, point, color_at(point, number), shape.rules); });
    const VramRect drawn = shape.box().clipped(shape.rules.area);
    if (g_psx_vram_dirty_tracking && drawn.y0 <= drawn.y1) gpu_vram_dirty_mark_rows(drawn.y0, drawn.height());
}
