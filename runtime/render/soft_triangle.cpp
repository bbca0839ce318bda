// Triangles. A row reaches from one edge to the other with its right end left out, and the bottom row is left
// out too, so that neighbours share no pixel. Attributes run straight along the edges and then straight along
// the row, and their fractions are cut off.
//
// A value that falls on a whole number must not come out one lower because of rounding on the way. So all
// steps are kept finer than the smallest distance a quotient can have from the next whole number, and a nudge
// between the two is added.
#include <algorithm>
#include <type_traits>
#include <utility>

#include "runtime/render/soft_local.h"

namespace {

enum Kind { FLAT, GOURAUD, TEXTURED, SHADED_TEXTURED };

typedef double Pair __attribute__((vector_size(16)));

struct Attributes {
    Pair uv;
    Pair red_green, blue; // 0 to 31
    Pair weighted_uv;     // for perspective: uv times the weight
    Pair weight;
};

inline Attributes operator-(const Attributes& a, const Attributes& b) {
    return {a.uv - b.uv, a.red_green - b.red_green, a.blue - b.blue, a.weighted_uv - b.weighted_uv,
            a.weight - b.weight};
}
inline Attributes operator*(const Attributes& a, double f) {
    return {a.uv * f, a.red_green * f, a.blue * f, a.weighted_uv * f, a.weight * f};
}
inline Attributes operator+(const Attributes& a, const Attributes& b) {
    return {a.uv + b.uv, a.red_green + b.red_green, a.blue + b.blue, a.weighted_uv + b.weighted_uv,
            a.weight + b.weight};
}

struct Corner {
    int x, y;
    Attributes at;
};

struct Edge {
    Corner top;
    i64 step; // 32.32
    Attributes slope;

    Edge(const Corner& from, const Corner& to) : top(from), step(0), slope{} {
        const i64 dx = to.x - from.x, dy = to.y - from.y;
        if (dy <= 0) return; // no row lies on it
        const i64 round_out = dx < 0 ? -(dy - 1) : dx > 0 ? dy - 1 : 0;
        step = ((dx << 32) + round_out) / dy;
        slope = (to.at - from.at) * (1.0 / double(dy));
    }
    int x_at(int y) const { return top.x + int((step * (y - top.y) + (i64(1) << 32) - 2048) >> 32); }
    Attributes at(int y) const { return top.at + slope * double(y - top.y); }
    // Gouraud colours lose their fraction here already, towards the top corner's colour.
    Attributes whole_colors_at(int y) const {
        const Attributes change = slope * double(y - top.y);
        const auto whole = [](double d) { return double(int(d < 0 ? d - 1e-6 : d + 1e-6)); };
        Attributes result = top.at;
        result.red_green += Pair{whole(change.red_green[0]), whole(change.red_green[1])};
        result.blue += Pair{whole(change.blue[0]), 0};
        return result;
    }
};

// --- colours along a row ---

// Gouraud rows run between whole colours: quotients have one small denominator, and half the bits will do.
template <Kind KIND> struct ColorWalk {
    using Fixed = std::conditional_t<KIND == GOURAUD, u32, u64>;
    static constexpr int FRACTION_BITS = KIND == GOURAUD ? 26 : 57;
    static constexpr Fixed ONE = Fixed(1) << FRACTION_BITS;
    Fixed value[3], step[3]; // red, green, blue

    ColorWalk(const Attributes& left, const Attributes& right, int width, double per_pixel, int skip) {
        const double from[] = {left.red_green[0], left.red_green[1], left.blue[0]};
        const double to[] = {right.red_green[0], right.red_green[1], right.blue[0]};
        const Fixed nudge = KIND == GOURAUD ? Fixed(width) + 1 : ONE >> 34;
        for (int i = 0; i < 3; i++) {
            step[i] = Fixed(std::make_signed_t<Fixed>((to[i] - from[i]) * per_pixel * ONE));
            // Gouraud cuts the fraction off the change, not off the colour.
            const bool round_up = KIND == GOURAUD && to[i] < from[i];
            value[i] = Fixed(i64(from[i] * ONE)) + (round_up ? ONE - nudge : nudge) + step[i] * Fixed(skip);
        }
    }
};

template <Kind KIND> void fill_colors(u16* out, int count, ColorWalk<KIND> walk) {
    constexpr int SHIFT = ColorWalk<KIND>::FRACTION_BITS;
    for (int i = 0; i < count; i++) {
        out[i] = u16(walk.value[0] >> SHIFT | walk.value[1] >> SHIFT << 5 | walk.value[2] >> SHIFT << 10);
        for (int j = 0; j < 3; j++) walk.value[j] += walk.step[j];
    }
}

// --- texels along a row ---

inline u64 texel_fixed(double value) {
    return u64(i64(value * double(1ull << (TEXEL_FRACTION_BITS - 1)))) << 1;
}

inline TexelWalk texel_walk(Pair left, Pair right, double per_pixel, int skip) {
    constexpr double NUDGE = 0x1p-34; // quotients keep 2^-28 away from the next whole number
    const Pair step = (right - left) * per_pixel, start = left + step * double(skip) + NUDGE;
    return {texel_fixed(start[0]), texel_fixed(start[1]), texel_fixed(step[0]), texel_fixed(step[1])};
}

// The slow way, for filtering and perspective.
void sample_enhanced(const Texture& texture, u16* out, int count, const Attributes& left,
                     const Attributes& right, double per_pixel, int skip, int scale) {
    const Attributes change = right - left;
    for (int i = 0; i < count; i++) {
        const Attributes at = left + change * (double(skip + i) * per_pixel);
        Pair uv = at.uv;
        if (g_soft.perspective && at.weight[0] > 1e-12) uv = at.weighted_uv / at.weight;
        if (g_soft.filter) {
            const float bias = filter_bias(scale);
            out[i] = soft_texel_filtered(texture, float(uv[0]) + bias, float(uv[1]) + bias);
        } else {
            out[i] = soft_texel(texture, int(uv[0] + 1e-9), int(uv[1] + 1e-9));
        }
    }
}

// --- one triangle on one canvas ---

template <Kind KIND, bool ENHANCED>
void rasterise(const Canvas& canvas, const Corner corners[3], const Painter& painter, const Texture& texture,
               bool over_texture) {
    const Corner *top = &corners[0], *middle = &corners[1], *bottom = &corners[2];
    if (middle->y < top->y) std::swap(middle, top);
    if (bottom->y < middle->y) std::swap(bottom, middle);
    if (middle->y < top->y) std::swap(middle, top);

    const int first = std::max(top->y, canvas.y1), end = std::min(bottom->y, canvas.y2 + 1);
    if (first >= end) return;
    const Edge long_edge(*top, *bottom), upper_edge(*top, *middle), lower_edge(*middle, *bottom);

    // Painting a row right after its texels were written one by one would wait for them: paint the one before.
    struct {
        u16* row = nullptr;
        int x0 = 0, x1 = 0;
    } waiting;
    RowBuffer *buffer = &g_rows[0], *other = &g_rows[1];

    u16* row = canvas.pixels + size_t(first) * canvas.stride;
    for (int y = first; y < end; y++, row += canvas.stride) {
        const Edge* left_edge = &long_edge;
        const Edge* right_edge = y < middle->y ? &upper_edge : &lower_edge;
        int left = left_edge->x_at(y), right = right_edge->x_at(y);
        if (left > right) {
            std::swap(left, right);
            std::swap(left_edge, right_edge);
        }
        const int x0 = std::max(left, canvas.x1), x1 = std::min(right, canvas.x2 + 1);
        if (x0 >= x1) continue;
        if constexpr (KIND == FLAT) {
            painter.paint(painter, *buffer, row, x0, x1);
            continue;
        }

        const double per_pixel = 1.0 / double(right - left);
        const Attributes from = KIND == GOURAUD ? left_edge->whole_colors_at(y) : left_edge->at(y);
        const Attributes to = KIND == GOURAUD ? right_edge->whole_colors_at(y) : right_edge->at(y);
        const auto fill_buffer = [&](int start, int count) {
            const int skip = start - left;
            if constexpr (KIND != TEXTURED)
                fill_colors<KIND>(buffer->colors_at(start), count, {from, to, right - left, per_pixel, skip});
            if constexpr (KIND != GOURAUD) {
                u16* texels = buffer->texels_at(start);
                if constexpr (ENHANCED) {
                    sample_enhanced(texture, texels, count, from, to, per_pixel, skip, canvas.scale);
                } else {
                    texture.sample(texture, texels, count, texel_walk(from.uv, to.uv, per_pixel, skip));
                }
            }
        };
        if (over_texture) {
            for (int x = x0; x < x1; x++) {
                fill_buffer(x, 1);
                painter.paint(painter, *buffer, row, x, x + 1);
            }
            continue;
        }
        fill_buffer(x0, x1 - x0);
        if (waiting.row) painter.paint(painter, *other, waiting.row, waiting.x0, waiting.x1);
        waiting = {row, x0, x1};
        std::swap(buffer, other);
    }
    if (waiting.row) painter.paint(painter, *other, waiting.row, waiting.x0, waiting.x1);
    if (canvas.kind == Canvas::VRAM && g_psx_vram_dirty_tracking)
        gpu_vram_dirty_mark_rows(first, end - first);
}

int round_precise(i32 position, int scale) {
    const i64 scaled = i64(position) * scale;
    return int(scaled >= 0 ? (scaled + 32768) >> 16 : -((32768 - scaled) >> 16));
}

template <Kind KIND> void draw(const Corner corners[3], const Painter& painter, const Texture& texture) {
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
        constexpr bool TEXELS = KIND == TEXTURED || KIND == SHADED_TEXTURED;
        const auto [left, right] = std::minmax({mapped[0].x, mapped[1].x, mapped[2].x});
        const auto [top, bottom] = std::minmax({mapped[0].y, mapped[1].y, mapped[2].y});
        const bool over_texture =
            TEXELS && soft_draws_over_texture(canvas, texture, left, top, right, bottom);
        if (TEXELS && (g_soft.filter || g_soft.perspective))
            rasterise<KIND, TEXELS>(canvas, mapped, painter, texture, over_texture);
        else
            rasterise<KIND, false>(canvas, mapped, painter, texture, over_texture);
    }
}

// Sub-pixel positions and weights were meant for this triangle alone, drawn or not.
void triangle_done() { g_soft.precise = g_soft.perspective = false; }

} // namespace

void sw_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color) {
    const Corner corners[] = {{x0, y0, {}}, {x1, y1, {}}, {x2, y2, {}}};
    draw<FLAT>(corners, painter_for_color(color), {});
    triangle_done();
}

static void set_color(Corner& corner, u32 red, u32 green, u32 blue) {
    corner.at.red_green = Pair{double(red & 31), double(green & 31)};
    corner.at.blue = Pair{double(blue & 31), 0};
}

void sw_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2) {
    Corner corners[] = {{x0, y0, {}}, {x1, y1, {}}, {x2, y2, {}}};
    const u32 colors[] = {c0, c1, c2};
    for (int i = 0; i < 3; i++) set_color(corners[i], colors[i], colors[i] >> 5, colors[i] >> 10);
    draw<GOURAUD>(corners, painter_for_colors(), {});
    triangle_done();
}

// False for a triangle without area, which isn't drawn.
static bool set_texels(Corner corners[3], const int u[3], const int v[3]) {
    const int x[] = {corners[0].x, corners[1].x, corners[2].x},
              y[] = {corners[0].y, corners[1].y, corners[2].y};
    if (i64(x[1] - x[0]) * (y[2] - y[0]) == i64(x[2] - x[0]) * (y[1] - y[0])) return false;
    if (g_soft.filter) g_soft.texture_limits = sw_tri_uv_limits(x, y, u, v, g_soft.perspective);
    for (int i = 0; i < 3; i++) {
        Attributes& at = corners[i].at;
        at.uv = Pair{double(u[i]), double(v[i])};
        if (!g_soft.perspective) continue;
        at.weight = Pair{} + double(g_soft.weight[i]);
        at.weighted_uv = at.uv * at.weight;
    }
    return true;
}

void sw_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2,
                               int u2, int v2, u16 clut_x, u16 clut_y, u16 texpage) {
    Corner corners[] = {{x0, y0, {}}, {x1, y1, {}}, {x2, y2, {}}};
    const int u[] = {u0, u1, u2}, v[] = {v0, v1, v2};
    if (set_texels(corners, u, v))
        draw<TEXTURED>(corners, painter_for_texels(g_soft.raw_texture),
                       soft_texture(texpage, clut_x, clut_y));
    triangle_done();
}

void sw_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1,
                                      u32 c1, int x2, int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y,
                                      u16 texpage, int raw) {
    Corner corners[] = {{x0, y0, {}}, {x1, y1, {}}, {x2, y2, {}}};
    const int u[] = {u0, u1, u2}, v[] = {v0, v1, v2};
    const u32 colors[] = {c0, c1, c2};
    for (int i = 0; i < 3; i++) set_color(corners[i], colors[i] >> 3, colors[i] >> 11, colors[i] >> 19);
    if (set_texels(corners, u, v)) {
        const Texture texture = soft_texture(texpage, clut_x, clut_y);
        if (raw)
            draw<TEXTURED>(corners, painter_for_texels(true), texture);
        else
            draw<SHADED_TEXTURED>(corners, painter_for_shaded_texels(), texture);
    }
    triangle_done();
}
