// Lines, in one colour or running from one to another.
#include "runtime/render/soft_local.h"

#include <cstdlib>

namespace {

struct Point {
    int x, y;
};

} // namespace

// Calls plot(point, its number) from one end to the other, both included.
template <typename Plot> static void walk_line(Point from, Point to, Plot plot) {
    const int dx = std::abs(to.x - from.x), dy = -std::abs(to.y - from.y);
    const int step_x = from.x < to.x ? 1 : -1, step_y = from.y < to.y ? 1 : -1;
    int error = dx + dy;
    for (int number = 0;; number++) {
        plot(from, number);
        if (from.x == to.x && from.y == to.y) return;
        const int doubled = 2 * error;
        if (doubled >= dy) {
            error += dy;
            from.x += step_x;
        }
        if (doubled <= dx) {
            error += dx;
            from.y += step_y;
        }
    }
}

// A native pixel is a square of pixels on a scaled canvas.
static void plot_square(const Canvas& canvas, Point point, u16 color) {
    const int x = canvas.map_x(point.x), y = canvas.map_y(point.y);
    if (x < canvas.x1 || x > canvas.x2 || y < canvas.y1 || y > canvas.y2) return;
    u16* row = canvas.pixels + size_t(y) * canvas.stride + x;
    for (int i = 0; i < canvas.scale; i++, row += canvas.stride)
        for (int j = 0; j < canvas.scale; j++) soft_plot(row + j, color);
}

static void mark_line(Point from, Point to) {
    if (!g_psx_vram_dirty_tracking) return;
    const int first = std::max(std::min(from.y, to.y), g_soft.clip_y1);
    const int last = std::min(std::max(from.y, to.y), g_soft.clip_y2);
    if (first <= last) gpu_vram_dirty_mark_rows(first, last - first + 1);
}

void sw_draw_line(int x0, int y0, int x1, int y1, u16 color) {
    const Point from = {x0, y0}, to = {x1, y1};
    for (const Canvas& canvas : soft_canvases())
        walk_line(from, to, [&](Point point, int) { plot_square(canvas, point, color); });
    mark_line(from, to);
}

void sw_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    const Point from = {x0, y0}, to = {x1, y1};
    const int steps = std::max({std::abs(x1 - x0), std::abs(y1 - y0), 1});
    const auto color_at = [&](int number) {
        const auto channel = [&](int shift) {
            const int start = (c0 >> shift) & 31, end = (c1 >> shift) & 31;
            return (start + number * (end - start) / steps) << shift;
        };
        return u16(channel(0) | channel(5) | channel(10));
    };
    for (const Canvas& canvas : soft_canvases())
        walk_line(from, to, [&](Point point, int number) { plot_square(canvas, point, color_at(number)); });
    mark_line(from, to);
}
