// Puts one row of colours or texels onto a canvas, eight pixels at a time. Each combination of blending, mask
// test and colour source is a function of its own, picked once for a primitive.
#include <algorithm>

#include "runtime/render/soft_local.h"

RowBuffer g_rows[2];

// Pixels as they lie in a canvas, which others may have allocated.
typedef u16 CanvasPixels __attribute__((vector_size(16), aligned(2), may_alias));
typedef i16 Signed __attribute__((vector_size(16))); // the processor compares signed lanes faster

enum Source { COLORS, RAW_TEXELS, MODULATED_TEXELS, SOURCES };
constexpr int OPAQUE = 4; // beside the four blending modes

static constexpr Signed LANES = {0, 1, 2, 3, 4, 5, 6, 7};

static inline Pixels all_lanes(u16 value) { return Pixels{} + value; }
static inline Pixels choose(Pixels mask, Pixels yes, Pixels no) { return (yes & mask) | (no & ~mask); }
static inline Pixels where_masked(Pixels pixels) { return Pixels(Signed(pixels) < 0); }

static inline Pixels modulate(Pixels texels, Pixels colors) {
    const auto channel = [&](int shift) {
        const Signed value = Signed((((texels >> shift) & 31) * ((colors >> shift) & 31)) >> 4);
        return Pixels(value < 31 ? value : Signed{} + 31) << shift;
    };
    return channel(0) | channel(5) | channel(10);
}

template <Source SOURCE, int BLEND, bool CHECK_MASK>
static void paint(const Painter& painter, const RowBuffer& from, u16* row, int x0, int x1) {
    const u32 start = u32(x0), end = u32(x1) - 1;
    const u32 first = start / BLOCK, last = end / BLOCK;
    CanvasPixels* canvas = reinterpret_cast<CanvasPixels*>(row) + first;
    const Pixels* texels = from.texels;
    const Pixels* colors = painter.one_color ? &painter.color : from.colors;
    const int color_step = painter.one_color ? 0 : 1;

    Pixels write = Pixels(LANES >= i16(start % BLOCK));
    for (u32 block = first; block <= last; block++, canvas++, texels++, colors += color_step) {
        if (block == last) write &= Pixels(LANES <= i16(end % BLOCK));
        const Pixels back = *canvas;

        Pixels front, mask_bit;
        if constexpr (SOURCE == COLORS) {
            front = *colors & 0x7FFF;
            mask_bit = *colors & MASK_BIT;
        } else {
            const Pixels texel = *texels;
            write &= Pixels(texel != 0);
            mask_bit = texel & MASK_BIT;
            front = SOURCE == RAW_TEXELS ? texel & 0x7FFF : modulate(texel, *colors);
        }
        if constexpr (CHECK_MASK) write &= ~where_masked(back);
        if constexpr (BLEND != OPAQUE) {
            const Pixels blended = blend_colors<Pixels>(BLEND, back & 0x7FFF, front);
            front = SOURCE == COLORS ? blended : choose(where_masked(mask_bit), blended, front);
            if (SOURCE == COLORS) mask_bit = Pixels{};
        }
        *canvas = choose(write, front | mask_bit | painter.set_mask, back);
        write = ~Pixels{};
    }
}

static void paint_plain(const Painter& painter, const RowBuffer&, u16* row, int x0, int x1) {
    std::fill(row + x0, row + x1, u16(painter.color[0] | painter.set_mask[0]));
}

using Paint = decltype(Painter::paint);

template <Source SOURCE, bool CHECK_MASK>
static constexpr Paint BY_BLEND[] = {paint<SOURCE, 0, CHECK_MASK>, paint<SOURCE, 1, CHECK_MASK>,
                                     paint<SOURCE, 2, CHECK_MASK>, paint<SOURCE, 3, CHECK_MASK>,
                                     paint<SOURCE, OPAQUE, CHECK_MASK>};

static constexpr const Paint* PAINTS[SOURCES][2] = {
    {BY_BLEND<COLORS, false>, BY_BLEND<COLORS, true>},
    {BY_BLEND<RAW_TEXELS, false>, BY_BLEND<RAW_TEXELS, true>},
    {BY_BLEND<MODULATED_TEXELS, false>, BY_BLEND<MODULATED_TEXELS, true>},
};

static Painter painter_for(Source source, bool one_color, u16 color) {
    Painter painter;
    painter.paint = PAINTS[source][g_soft.check_mask][g_soft.blend ? g_soft.blend_mode : OPAQUE];
    painter.one_color = one_color;
    painter.color = all_lanes(color);
    painter.set_mask = all_lanes(g_soft.set_mask ? MASK_BIT : 0);
    return painter;
}

Painter painter_for_color(u16 color) {
    Painter painter = painter_for(COLORS, true, color);
    if (!g_soft.blend && !g_soft.check_mask) painter.paint = paint_plain;
    return painter;
}

Painter painter_for_colors() { return painter_for(COLORS, false, 0); }

Painter painter_for_texels(bool raw) {
    constexpr u16 NEUTRAL = 16 | 16 << 5 | 16 << 10;
    return painter_for(raw || g_soft.modulation == NEUTRAL ? RAW_TEXELS : MODULATED_TEXELS, true,
                       g_soft.modulation);
}

Painter painter_for_shaded_texels() { return painter_for(MODULATED_TEXELS, false, 0); }
