// Triangles. A row reaches from one side to the other with its right end left out, and the bottom row is left out too,
// so that neighbours share no pixel. Here the sides are found; soft_span_stages.h draws the rows between them.
#include "runtime/render/soft_local.h"

#include <algorithm>
#include <utility>

namespace {

struct Corner {
    int x, y;
    const Pair* at; // its attributes
};

} // namespace

// --- one triangle on one canvas ---

// Stands at row y of the edge between two corners.
template <bool GOURAUD> static void set_side(Side& side, const Corner& from, const Corner& to, int y) {
    const i64 dx = to.x - from.x, dy = to.y - from.y;
    const i64 round_out = dx < 0 ? -(dy - 1) : dx > 0 ? dy - 1 : 0;
    side.step = i64(double((dx << 32) + round_out) / double(dy));
    side.x = (i64(from.x) << 32) + side.step * (y - from.y) + (i64(1) << 32) - 2048;
    side.row = y - from.y;
    if (!GOURAUD) return;
    const double per_row = 1.0 / double(dy);
    for (int i : {RED_GREEN, BLUE}) {
        side.top[i] = from.at[i];
        side.slope[i] = (to.at[i] - from.at[i]) * per_row;
    }
}

// The attributes from FIRST to END - 1, where `area` is twice the triangle's.
template <int FIRST, int END>
static void set_planes(Planes& planes, const Corner& a, const Corner& b, const Corner& c, i64 area) {
    const double x1 = b.x - a.x, y1 = b.y - a.y, x2 = c.x - a.x, y2 = c.y - a.y;
    planes.per_area = 1.0 / double(area);
    for (int i = FIRST; i < END; i++) {
        const Pair to_b = b.at[i] - a.at[i], to_c = c.at[i] - a.at[i];
        planes.set(i, a.at[i] * double(area), a.x, a.y, to_b * y2 - to_c * y1, to_c * x1 - to_b * x2);
    }
}

// Follows the attributes from FIRST to END - 1.
template <int FIRST, int END> static void rasterise(const Corner corners[3], Painter& painter) {
    constexpr bool GOURAUD = FIRST == RED_GREEN;
    const Corner *top = &corners[0], *middle = &corners[1], *bottom = &corners[2];
    if (middle->y < top->y) std::swap(middle, top);
    if (bottom->y < middle->y) std::swap(bottom, middle);
    if (middle->y < top->y) std::swap(middle, top);

    const Canvas& canvas = *painter.canvas;
    const int first = std::max(top->y, canvas.y1), end = std::min(bottom->y, canvas.y2 + 1);
    const i64 area = i64(middle->x - top->x) * (bottom->y - top->y) - i64(bottom->x - top->x) * (middle->y - top->y);
    if (first >= end || area == 0) return;
    if (!GOURAUD) set_planes<FIRST, END>(painter.planes, *top, *middle, *bottom, area);

    Side sides[2]; // left, right
    const bool middle_is_right = area > 0;
    Side &long_side = sides[middle_is_right ? 0 : 1], &short_side = sides[middle_is_right ? 1 : 0];
    set_side<GOURAUD>(long_side, *top, *bottom, first);
    const int turn = std::clamp(middle->y, first, end);
    if (first < turn) {
        set_side<GOURAUD>(short_side, *top, *middle, first);
        painter.add_rows(painter, sides, first, turn);
        long_side.advance(turn - first);
    }
    if (turn < end) {
        set_side<GOURAUD>(short_side, *middle, *bottom, turn);
        painter.add_rows(painter, sides, turn, end);
    }
    soft_paint_spans(painter);
    if (canvas.kind == Canvas::VRAM && g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rows(first, end - first);
}

static int round_precise(i32 position, int scale) {
    const i64 scaled = i64(position) * scale;
    return int(scaled >= 0 ? (scaled + 32768) >> 16 : -((32768 - scaled) >> 16));
}

static void prepare_filter(const Corner corners[3], Texture& texture) {
    int x[3], y[3], u[3], v[3];
    for (int i = 0; i < 3; i++) {
        x[i] = corners[i].x;
        y[i] = corners[i].y;
        u[i] = int(corners[i].at[UV][0]);
        v[i] = int(corners[i].at[UV][1]);
    }
    soft_filter_triangle(texture, x, y, u, v);
}

template <int FIRST, int END> static void draw(const Corner corners[3], Painter&& painter) {
    constexpr bool TEXTURED = FIRST == UV && END > UV;
    if (TEXTURED && g_soft.filter) prepare_filter(corners, painter.texture);
    if (TEXTURED) painter.perspective = g_soft.perspective;
    for (const Canvas& canvas : soft_canvases()) {
        Corner mapped[3];
        for (int i = 0; i < 3; i++) {
            mapped[i] = corners[i];
            if (g_soft.precise && canvas.kind != Canvas::VRAM) {
                mapped[i].x = round_precise(g_soft.precise_x[i], canvas.scale) + canvas.shift * canvas.scale;
                mapped[i].y = round_precise(g_soft.precise_y[i], canvas.scale);
            } else {
                mapped[i].x = canvas.map_x(corners[i].x);
                mapped[i].y = canvas.map_y(corners[i].y);
            }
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
    // Sub-pixel positions and weights were meant for this triangle alone.
    g_soft.precise = g_soft.perspective = false;
}

void sw_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color) {
    const Corner corners[] = {{x0, y0, nullptr}, {x1, y1, nullptr}, {x2, y2, nullptr}};
    draw<UV, UV>(corners, painter_for_color(color));
}

static void set_color(Pair at[ATTRIBUTES], u32 red, u32 green, u32 blue) {
    at[RED_GREEN] = Pair{double(red & 31), double(green & 31)};
    at[BLUE] = Pair{double(blue & 31), 0};
}

void sw_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2) {
    Pair at[3][ATTRIBUTES];
    const u32 colors[] = {c0, c1, c2};
    for (int i = 0; i < 3; i++) set_color(at[i], colors[i], colors[i] >> 5, colors[i] >> 10);
    const Corner corners[] = {{x0, y0, at[0]}, {x1, y1, at[1]}, {x2, y2, at[2]}};
    draw<RED_GREEN, WALKS>(corners, painter_for_colors());
}

// How far the plane is moved: a rectangle shows a texel until the next one is reached. The filter sees to that itself.
static Pair texels_moved(const Corner corners[3], const int u[3], const int v[3], u16 texpage) {
    constexpr double ALMOST_ONE = 1 - 1.0 / 4096;
    if (!(texpage & TEXPAGE_UPRIGHT) || g_soft.perspective || g_soft.filter) return Pair{};
    const int x[] = {corners[0].x, corners[1].x, corners[2].x}, y[] = {corners[0].y, corners[1].y, corners[2].y};
    const auto moved = [&](const int t[3]) { return soft_texel_direction(x, y, t) < 0 ? ALMOST_ONE : 0; };
    return Pair{moved(u), moved(v)};
}

// False for a triangle without area, which isn't drawn.
static bool set_texels(const Corner corners[3], Pair at[3][ATTRIBUTES], const int u[3], const int v[3], u16 texpage) {
    const Corner &a = corners[0], &b = corners[1], &c = corners[2];
    if (i64(b.x - a.x) * (c.y - a.y) == i64(c.x - a.x) * (b.y - a.y)) {
        g_soft.precise = g_soft.perspective = false;
        return false;
    }
    const Pair moved = texels_moved(corners, u, v, texpage);
    for (int i = 0; i < 3; i++) {
        at[i][UV] = Pair{double(u[i]), double(v[i])} + moved;
        if (!g_soft.perspective) continue;
        at[i][WEIGHT] = Pair{} + double(g_soft.weight[i]);
        at[i][WEIGHTED_UV] = at[i][UV] * at[i][WEIGHT];
    }
    return true;
}

void sw_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                               u16 clut_x, u16 clut_y, u16 texpage) {
    Pair at[3][ATTRIBUTES];
    for (Pair* corner : at) corner[RED_GREEN] = corner[BLUE] = Pair{}; // in perspective there are planes of all attributes
    const Corner corners[] = {{x0, y0, at[0]}, {x1, y1, at[1]}, {x2, y2, at[2]}};
    const int u[] = {u0, u1, u2}, v[] = {v0, v1, v2};
    if (!set_texels(corners, at, u, v, texpage)) return;
    draw<UV, RED_GREEN>(corners, painter_for_texels(soft_texture(texpage, clut_x, clut_y), g_soft.raw_texture));
}

void sw_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                      int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw) {
    Pair at[3][ATTRIBUTES];
    const Corner corners[] = {{x0, y0, at[0]}, {x1, y1, at[1]}, {x2, y2, at[2]}};
    const int u[] = {u0, u1, u2}, v[] = {v0, v1, v2};
    const u32 colors[] = {c0, c1, c2};
    for (int i = 0; i < 3; i++) set_color(at[i], colors[i] >> 3, colors[i] >> 11, colors[i] >> 19);
    if (!set_texels(corners, at, u, v, texpage)) return;
    const Texture texture = soft_texture(texpage, clut_x, clut_y);
    if (raw)
        draw<UV, RED_GREEN>(corners, painter_for_texels(texture, true));
    else
        draw<UV, WALKS>(corners, painter_for_shaded_texels(texture));
}
