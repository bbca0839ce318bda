// Rectangles: in one colour, or showing a rectangle of texels, stretched where the sizes differ.
#include "runtime/render/soft_local.h"

namespace {

// In canvas pixels.
struct Area {
    int x, y, w, h;
};

} // namespace

static Area area_on(const Canvas& canvas, int x, int y, int w, int h) {
    return {canvas.map_x(x), canvas.map_y(y), w * canvas.scale, h * canvas.scale};
}

// Calls draw_row(row, x0, x1, index of the row in the area) for what lies inside the clip rectangle.
template <typename DrawRow> static void each_row(const Canvas& canvas, const Area& area, DrawRow draw_row) {
    const int x0 = std::max(area.x, canvas.x1), x1 = std::min(area.x + area.w, canvas.x2 + 1);
    const int y0 = std::max(area.y, canvas.y1), y1 = std::min(area.y + area.h, canvas.y2 + 1);
    if (x0 >= x1 || y0 >= y1) return;
    for (int y = y0; y < y1; y++) draw_row(canvas.pixels + size_t(y) * canvas.stride, x0, x1, y - area.y);
    if (canvas.kind == Canvas::VRAM && g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rows(y0, y1 - y0);
}

void sw_draw_flat_rect(int x, int y, int w, int h, u16 color) {
    const Painter painter = painter_for_color(color);
    RowBuffer& buffer = g_rows[0];
    for (const Canvas& canvas : soft_canvases()) {
        Area area = area_on(canvas, x, y, w, h);
        // What clears the console's picture clears the margins of the wide one too.
        if (canvas.kind == Canvas::WIDE && soft_covers_wide(x, w)) {
            area.x = canvas.x1;
            area.w = canvas.x2 + 1 - canvas.x1;
        }
        each_row(canvas, area,
                 [&](u16* row, int x0, int x1, int) { painter.paint(painter, buffer, row, x0, x1); });
    }
}

// Texel column under each pixel of a row: start + trunc(j * (end - start) / width) for pixel j.
static TexelWalk stretched_walk(int start, int end, int width, int first) {
    constexpr int FRACTION = 48; // leaves room for differences beyond 255
    constexpr u64 NUDGE = 1ull << (TEXEL_FRACTION_BITS - 34);
    constexpr u64 ONE = 1ull << TEXEL_FRACTION_BITS;
    const i64 step = (i64(end - start) << FRACTION) / width;
    TexelWalk walk{};
    walk.du = u64(step) << (TEXEL_FRACTION_BITS - FRACTION);
    walk.u = u64(start) * ONE + (end < start ? ONE - NUDGE : NUDGE) + walk.du * u64(first);
    return walk;
}

void sw_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x,
                                  u16 clut_y, u16 texpage) {
    if (w <= 0 || h <= 0) return;
    const Painter painter = painter_for_texels(g_soft.raw_texture);
    RowBuffer& buffer = g_rows[0];
    const Texture texture = soft_texture(texpage, clut_x, clut_y);
    if (g_soft.filter) g_soft.texture_limits = sw_rect_uv_limits(u0, v0, u1, v1);

    for (const Canvas& canvas : soft_canvases()) {
        const Area area = area_on(canvas, x, y, w, h);
        const bool over_texture = soft_draws_over_texture(canvas, texture, x, y, x + w, y + h);
        const auto draw_run = [&](u16* row, int x0, int x1, int i) {
            u16* texels = buffer.texels_at(x0);
            const int first = x0 - area.x;
            if (g_soft.filter) {
                const float bias = filter_bias(canvas.scale),
                            v = float(v1 - v0) * float(i) / float(area.h) + float(v0);
                for (int j = 0; j < x1 - x0; j++) {
                    const float u = float(u1 - u0) * float(first + j) / float(area.w) + float(u0);
                    texels[j] = soft_texel_filtered(texture, u + bias, v + bias);
                }
            } else {
                TexelWalk walk = stretched_walk(u0, u1, area.w, first);
                walk.v = u64(v0 + i * (v1 - v0) / area.h) << TEXEL_FRACTION_BITS;
                texture.sample(texture, texels, x1 - x0, walk);
            }
            painter.paint(painter, buffer, row, x0, x1);
        };
        each_row(canvas, area, [&](u16* row, int x0, int x1, int i) {
            if (!over_texture) return draw_run(row, x0, x1, i);
            for (int at = x0; at < x1; at++) draw_run(row, at, at + 1, i);
        });
    }
}

void sw_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage) {
    sw_draw_textured_rect_scaled(x, y, w, h, u0, v0, u0 + w, v0 + h, clut_x, clut_y, texpage);
}
