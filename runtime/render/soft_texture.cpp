// Finds texels by means of the texture page, its palette and the texture window, and applies the bilinear filter.
#include "runtime/render/soft_local.h"

#include <algorithm>
#include <cmath>

enum { FOUR_BIT, EIGHT_BIT, DIRECT };

template <int COLORS> static inline u16 fetch(const Texture& t, u32 u, u32 v) {
    u = (u & t.window_and_x) | t.window_or_x;
    v = (v & t.window_and_y) | t.window_or_y;
    const u16* row = t.page_row + v * VRAM_W;
    if constexpr (COLORS == DIRECT) return row[(t.page_x + u) % VRAM_W];
    constexpr u32 PER_WORD = COLORS == FOUR_BIT ? 4 : 2, BITS = 16 / PER_WORD;
    const u32 word = row[(t.page_x + u / PER_WORD) % VRAM_W];
    const u32 index = (word >> (u % PER_WORD * BITS)) & ((1 << BITS) - 1);
    return t.clut_row[(t.clut_x + index) % VRAM_W];
}

// --- How far a primitive's sampling reaches ---

int TexelAxis::direction() const {
    const auto sign = [](i64 value) { return value > 0 ? 1 : value < 0 ? -1 : 0; };
    return !perspective && (right == 0 || down == 0) ? sign(right + down) * sign(area) : 0;
}

TexelRange TexelAxis::shown() const {
    // The last pixel is one step before the end. A position halfway between two texels shows the higher one.
    const int way = direction();
    return 2 * std::abs(right + down) + (way < 0) > std::abs(area) ? all.towards(way) : all;
}

TexelRange TexelAxis::filtered() const {
    // Only if the coordinate changes by whole texels is it clear which end belongs to the neighboring primitive.
    const bool whole = area && right % area == 0 && down % area == 0;
    return whole ? all.towards(direction()) : direction() < 0 ? all.towards(1).towards(-1) : all.towards(1);
}

double TexelAxis::moved(int scale) const {
    const double step = area ? double(right + down) / double(area) : 0;
    return 0.5 - std::clamp(step, -0.5, 0.5) * (1 - 1.0 / scale);
}

TexelAxis sw_texel_axis(const GpuShape& shape, int GpuCorner::*texel) {
    const GpuCorner &a = shape.corner[0], &b = shape.corner[1], &c = shape.corner[2];
    const int at_a = a.*texel, at_b = b.*texel, at_c = c.*texel;
    if (shape.kind == GpuShape::RECTANGLE) {
        const TexelRange all = {std::min(at_a, at_b), std::max(at_a, at_b)};
        return texel == &GpuCorner::u ? TexelAxis{all, at_b - at_a, 0, b.x - a.x, false}
                                      : TexelAxis{all, 0, at_b - at_a, b.y - a.y, false};
    }
    const TexelRange all = {std::min({at_a, at_b, at_c}), std::max({at_a, at_b, at_c})};
    return {all, i64(at_a) * (b.y - c.y) + i64(at_b) * (c.y - a.y) + i64(at_c) * (a.y - b.y),
            i64(at_a) * (c.x - b.x) + i64(at_b) * (a.x - c.x) + i64(at_c) * (b.x - a.x),
            i64(b.x - a.x) * (c.y - a.y) - i64(c.x - a.x) * (b.y - a.y), shape.perspective};
}

static TextureLimits limits_of(const TexelAxis& along_u, const TexelAxis& along_v) {
    const TexelRange u = along_u.all.towards(along_u.direction()), v = along_v.all.towards(along_v.direction());
    return {u.low, v.low, u.high, v.high};
}

TextureLimits sw_uv_limits(const GpuShape& shape) {
    return limits_of(sw_texel_axis(shape, &GpuCorner::u), sw_texel_axis(shape, &GpuCorner::v)).in_page();
}

Texture soft_texture(const GpuShape& shape) {
    const GpuTexture& from = shape.texture;
    Texture t;
    t.page_row = g_soft.vram + from.page_y() * VRAM_W;
    t.page_x = from.page_x();
    t.clut_row = g_soft.vram + from.clut_y % VRAM_H * VRAM_W;
    t.clut_x = from.clut_x % VRAM_W;
    t.colors = from.colors();
    const u32 window = shape.rules.texture_window, mask_x = window & 31, mask_y = window >> 5 & 31;
    t.window_and_x = u8(~(mask_x * 8));
    t.window_and_y = u8(~(mask_y * 8));
    t.window_or_x = u8((window >> 10 & mask_x) * 8);
    t.window_or_y = u8((window >> 15 & mask_y) * 8);
    if (g_soft.filter) {
        const TexelRange u = sw_texel_axis(shape, &GpuCorner::u).filtered(), v = sw_texel_axis(shape, &GpuCorner::v).filtered();
        t.limits = {u.low, v.low, u.high, v.high};
    }
    return t;
}

bool soft_draws_over_texture(const Canvas& canvas, const Texture& t, int x0, int y0, int x1, int y1) {
    if (canvas.kind != Canvas::VRAM) return false; // texels always come from VRAM
    x0 = std::max(x0, canvas.x1);
    y0 = std::max(y0, canvas.y1);
    x1 = std::min(x1, canvas.x2 + 1);
    y1 = std::min(y1, canvas.y2 + 1);
    const auto meets = [&](const u16* first_row, int x, int w, int h) {
        const int y = int(first_row - g_soft.vram) / VRAM_W, beyond_edge = x + w - VRAM_W;
        return y < y1 && y + h > y0 && ((x < x1 && x + w > x0) || beyond_edge > x0);
    };
    return meets(t.page_row, t.page_x, PAGE_WIDTH[t.colors], 256) || meets(t.clut_row, t.clut_x, CLUT_WIDTH[t.colors], 1);
}

// --- The filter ---

static u16 texel_at(const Texture& t, u32 u, u32 v) {
    switch (t.colors) {
    case FOUR_BIT: return fetch<FOUR_BIT>(t, u, v);
    case EIGHT_BIT: return fetch<EIGHT_BIT>(t, u, v);
    default: return fetch<DIRECT>(t, u, v);
    }
}

namespace {

// A position between two texels: the nearer texel, its neighbor on the other side, and the neighbor's weight, out of 256.
struct TexelPair {
    int base, neighbor;
    u32 weight;
};

} // namespace

static TexelPair pair_at(float position, int lowest, int highest) {
    constexpr float FARTHEST = 1 << 15; // in perspective, pixels next to a far corner may have any coordinates
    position = std::clamp(position, -FARTHEST, FARTHEST);
    const float whole = std::floor(position);
    const int fraction = int((position - whole) * 256.0f), base = int(whole);
    const auto kept = [&](int texel) { return std::clamp(texel, lowest, highest) & 255; };
    return {kept(base), kept(fraction < 128 ? base - 1 : base + 1), u32(std::min(std::abs(fraction - 128), 128))};
}

// Returns the weighted mean of the four texels around a position. The center of texel n is at n + 0.5.
static u16 filtered_texel(const Texture& texture, float u, float v) {
    const TextureLimits& limits = texture.limits;
    const TexelPair x = pair_at(u, limits.u_min, limits.u_max), y = pair_at(v, limits.v_min, limits.v_max);
    const u32 base = texel_at(texture, x.base, y.base);
    if (base == 0) return 0;

    const u32 texels[] = {base, texel_at(texture, x.neighbor, y.base), texel_at(texture, x.base, y.neighbor),
                          texel_at(texture, x.neighbor, y.neighbor)};
    const u32 weights[] = {(256 - x.weight) * (256 - y.weight), x.weight * (256 - y.weight), (256 - x.weight) * y.weight,
                           x.weight * y.weight};
    u32 total = 0, masked = 0, red = 0, green = 0, blue = 0;
    for (int i = 0; i < 4; i++) {
        if (texels[i] == 0) continue; // transparent neighbors don't darken the edge
        total += weights[i];
        if (texels[i] & MASK_BIT) masked += weights[i];
        red += weights[i] * (texels[i] & 31);
        green += weights[i] * ((texels[i] >> 5) & 31);
        blue += weights[i] * ((texels[i] >> 10) & 31);
    }
    const u32 color = red / total | green / total << 5 | blue / total << 10;
    return u16(color | (2 * masked >= total ? MASK_BIT : 0));
}

void soft_sample_filtered(const Painter& painter) {
    const Planes& planes = painter.planes;
    constexpr float ASIDE = 1.0f / 64; // keeps the middle pixel of a texel in the texel's own color
    for (const Span& span : painter.spans) {
        u16* out = painter.spans.texels + span.start;
        for (int x = span.x0; x < span.x1; x++) {
            const Pair weight = painter.perspective ? planes.at(WEIGHT, x, span.y) : Pair{};
            const Pair uv = weight[0] > 1e-12 ? planes.at(WEIGHTED_UV, x, span.y) / weight : planes.at(UV, x, span.y);
            *out++ = filtered_texel(painter.texture, float(uv[0]) - ASIDE, float(uv[1]) - ASIDE);
        }
    }
}

// --- Squeezed ---

// Returns the mean of `count` texels, starting at `u`. Transparent texels are ignored.
static u16 mean_texel(const Texture& texture, u8 u, u8 way, int count, u32 v) {
    u32 found = 0, mask = 0, red = 0, green = 0, blue = 0;
    for (; count; count--, u = u8(u + way)) {
        const u32 texel = texel_at(texture, u, v);
        if (!texel) continue;
        if (!found++) mask = texel & MASK_BIT;
        red += texel & 31, green += texel >> 5 & 31, blue += texel >> 10 & 31;
    }
    return found ? u16(red / found | green / found << 5 | blue / found << 10 | mask) : 0;
}

void soft_sample_squeezed(const Painter& painter) {
    for (const Span& span : painter.spans) {
        const Walk& walk = span.walks[UV];
        const u64 step = walk.step[0];
        const u8 way = i64(step) < 0 ? 0xFF : 1;
        u64 at = walk.at[0];
        u16* out = painter.spans.texels + span.start;
        for (int x = span.x0; x < span.x1; x++, at += step) {
            const u8 u = u8(at >> 56), next = u8((at + step) >> 56);
            *out++ = mean_texel(painter.texture, u, way, std::max<int>(u8((next - u) * i8(way)), 1), u32(walk.at[1] >> 56));
        }
    }
}
