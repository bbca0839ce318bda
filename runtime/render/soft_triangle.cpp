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

// The sides between which rows are being added, and the first of those rows.
struct alignas(CACHE_LINE) Half {
    Side sides[2]; // left, right
    int y;
};

} // namespace
static Half s_half;

// Sampling stages that need more than the spans' own walks.

static void sample_in_perspective(const Painter& painter) {
    for (u32 i = 0; i < g_spans.count; i++) {
        const Span& span = g_spans.list[i];
        const Side &left = s_half.sides[0], &right = s_half.sides[1];
        const int rows = g_spans.canvas->y_of(span.row) - s_half.y;
        const int from = left.column_below(rows);
        const double per_pixel = 1.0 / double(right.column_below(rows) - from), start = span.x0 - from;
        const Pair uv = left.below(rows, WEIGHTED_UV), weight = left.below(rows, WEIGHT);
        const Pair uv_step = (right.below(rows, WEIGHTED_UV) - uv) * per_pixel;
        const Pair weight_step = (right.below(rows, WEIGHT) - weight) * per_pixel;
        g_deep_walks[i] = {uv + uv_step * start, uv_step, weight[0] + weight_step[0] * start, weight_step[0]};
    }
    soft_sample_deep(painter);
}

static void sample_filtered(const Painter& painter) {
    const Texture& texture = painter.texture;
    const float bias = filter_bias(g_spans.canvas->scale);
    for (const Span& span : g_spans) {
        Side left = s_half.sides[0], right = s_half.sides[1];
        const int rows = g_spans.canvas->y_of(span.row) - s_half.y;
        left.advance(rows);
        right.advance(rows);
        const double per_pixel = 1.0 / double(right.column() - left.column());
        u16* out = g_buffers.texels + span.start;
        for (int x = span.x0; x < span.x1; x++) {
            const auto at = [&](Attribute which) {
                const Pair from = left.at(which), to = right.at(which);
                return from + (to - from) * (double(x - left.column()) * per_pixel);
            };
            const Pair weight = at(WEIGHT);
            const Pair uv = g_soft.perspective && weight[0] > 1e-12 ? at(WEIGHTED_UV) / weight : at(UV);
            *out++ = soft_texel_filtered(texture, float(uv[0]) + bias, float(uv[1]) + bias);
        }
    }
}

// --- one triangle on one canvas ---

// Stands at row y of the edge between two corners.
template <int FIRST, int END> static void set_side(Side& side, const Corner& from, const Corner& to, int y) {
    const i64 dx = to.x - from.x, dy = to.y - from.y;
    const i64 round_out = dx < 0 ? -(dy - 1) : dx > 0 ? dy - 1 : 0;
    side.step = i64(double((dx << 32) + round_out) / double(dy));
    side.x = (i64(from.x) << 32) + side.step * (y - from.y) + (i64(1) << 32) - 2048;
    side.row = y - from.y;
    const double per_row = 1.0 / double(dy);
    for (int i = FIRST; i < END; i++) {
        side.top[i] = from.at[i];
        side.slope[i] = (to.at[i] - from.at[i]) * per_row;
    }
}

// Follows the attributes from FIRST to END - 1.
template <int FIRST, int END> static void rasterise(const Canvas& canvas, const Corner corners[3], const Painter& painter) {
    const Corner *top = &corners[0], *middle = &corners[1], *bottom = &corners[2];
    if (middle->y < top->y) std::swap(middle, top);
    if (bottom->y < middle->y) std::swap(bottom, middle);
    if (middle->y < top->y) std::swap(middle, top);

    const int first = std::max(top->y, canvas.y1), end = std::min(bottom->y, canvas.y2 + 1);
    if (first >= end) return;
    const bool middle_is_right =
        i64(middle->x - top->x) * (bottom->y - top->y) > i64(bottom->x - top->x) * (middle->y - top->y);
    Side &long_side = s_half.sides[middle_is_right ? 0 : 1], &short_side = s_half.sides[middle_is_right ? 1 : 0];
    set_side<FIRST, END>(long_side, *top, *bottom, first);
    const int turn = std::clamp(middle->y, first, end);
    if (first < turn) {
        set_side<FIRST, END>(short_side, *top, *middle, first);
        s_half.y = first;
        painter.add_rows(painter, s_half.sides, first, turn);
        if (END == ATTRIBUTES) soft_paint_spans(painter); // sampling needs this half's sides
        long_side.advance(turn - first);
    }
    if (turn < end) {
        set_side<FIRST, END>(short_side, *middle, *bottom, turn);
        s_half.y = turn;
        painter.add_rows(painter, s_half.sides, turn, end);
    }
    soft_paint_spans(painter);
    if (canvas.kind == Canvas::VRAM && g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rows(first, end - first);
}

static int round_precise(i32 position, int scale) {
    const i64 scaled = i64(position) * scale;
    return int(scaled >= 0 ? (scaled + 32768) >> 16 : -((32768 - scaled) >> 16));
}

template <int FIRST, int END> static void draw(const Corner corners[3], Painter painter) {
    constexpr bool TEXTURED = FIRST == UV && END > UV;
    const bool enhanced = TEXTURED && (g_soft.filter || g_soft.perspective);
    if (enhanced) painter.sample = g_soft.filter ? sample_filtered : sample_in_perspective;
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
        g_spans.canvas = &canvas;
        if (enhanced)
            rasterise<UV, ATTRIBUTES>(canvas, mapped, painter);
        else
            rasterise<FIRST, END>(canvas, mapped, painter);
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

// False for a triangle without area, which isn't drawn.
static bool set_texels(const Corner corners[3], Pair at[3][ATTRIBUTES], const int u[3], const int v[3]) {
    const int x[] = {corners[0].x, corners[1].x, corners[2].x}, y[] = {corners[0].y, corners[1].y, corners[2].y};
    if (i64(x[1] - x[0]) * (y[2] - y[0]) == i64(x[2] - x[0]) * (y[1] - y[0])) {
        g_soft.precise = g_soft.perspective = false;
        return false;
    }
    if (g_soft.filter) g_soft.texture_limits = sw_tri_uv_limits(x, y, u, v, g_soft.perspective);
    for (int i = 0; i < 3; i++) {
        at[i][UV] = Pair{double(u[i]), double(v[i])};
        if (!g_soft.filter && !g_soft.perspective) continue; // weights play no part
        at[i][WEIGHT] = Pair{} + double(g_soft.weight[i]);
        at[i][WEIGHTED_UV] = at[i][UV] * at[i][WEIGHT];
    }
    return true;
}

void sw_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                               u16 clut_x, u16 clut_y, u16 texpage) {
    Pair at[3][ATTRIBUTES] = {};
    const Corner corners[] = {{x0, y0, at[0]}, {x1, y1, at[1]}, {x2, y2, at[2]}};
    const int u[] = {u0, u1, u2}, v[] = {v0, v1, v2};
    if (!set_texels(corners, at, u, v)) return;
    draw<UV, RED_GREEN>(corners, painter_for_texels(soft_texture(texpage, clut_x, clut_y), g_soft.raw_texture));
}

void sw_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                      int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw) {
    Pair at[3][ATTRIBUTES];
    const Corner corners[] = {{x0, y0, at[0]}, {x1, y1, at[1]}, {x2, y2, at[2]}};
    const int u[] = {u0, u1, u2}, v[] = {v0, v1, v2};
    const u32 colors[] = {c0, c1, c2};
    for (int i = 0; i < 3; i++) set_color(at[i], colors[i] >> 3, colors[i] >> 11, colors[i] >> 19);
    if (!set_texels(corners, at, u, v)) return;
    const Texture texture = soft_texture(texpage, clut_x, clut_y);
    if (raw)
        draw<UV, RED_GREEN>(corners, painter_for_texels(texture, true));
    else
        draw<UV, WALKS>(corners, painter_for_shaded_texels(texture));
}
