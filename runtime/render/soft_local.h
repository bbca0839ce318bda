// What the software renderer's files share: its settings, the canvases a primitive is drawn into, and the
// painter that puts one row of pixels there.
#pragma once

#include <algorithm>

#include "runtime/gpu/dirty_rows.h"
#include "runtime/gpu/gpu.h"
#include "runtime/render/software.h"

constexpr u16 MASK_BIT = 0x8000;
constexpr int MAX_SCALE = 4;

struct SoftRenderer {
    u16* vram;
    u16* hires; // VRAM at the internal scale, only while that is above 1
    int scale = 1;
    int clip_x1, clip_y1, clip_x2, clip_y2; // inclusive

    bool blend;
    int blend_mode;
    bool set_mask, check_mask;
    u8 window_mask_x, window_mask_y, window_offset_x, window_offset_y; // units of 8 texels
    u16 modulation; // a colour, 5 bits a channel, 16 neutral
    bool raw_texture;

    bool filter_wanted, filter, faithful;
    TextureLimits texture_limits{0, 0, 255, 255}; // the filter doesn't look beyond them

    // Belong to the next triangle alone.
    bool precise, perspective;
    i32 precise_x[3], precise_y[3]; // 16.16
    float weight[3];
    int perspective_triangles;
};
extern SoftRenderer g_soft;

// --- canvases ---

// Every primitive is drawn into VRAM, into the shadow at the internal scale, and into the current wide surface.
struct Canvas {
    enum Kind { VRAM, HIRES, WIDE } kind;
    u16* pixels;
    int stride; // whole blocks
    int scale;
    int shift;          // native pixels that x moves by
    int x1, y1, x2, y2; // clip rectangle in canvas pixels, inclusive, inside the canvas

    int map_x(int x) const { return (x + shift) * scale; }
    int map_y(int y) const { return y * scale; }
};
struct Canvases {
    Canvas list[3];
    int count;
    const Canvas* begin() const { return list; }
    const Canvas* end() const { return list + count; }
};
Canvases soft_canvases();
void soft_refresh_shadow(); // from VRAM, each pixel a square

bool soft_wide_canvas(Canvas* out);  // false without a current wide surface
bool soft_covers_wide(int x, int w); // reaches across the whole console picture of the current wide surface
void soft_wide_free();

// VRAM wraps at its right edge: calls piece(column, pixels before it, count) for each unbroken run of w pixels.
template <typename Piece> inline void each_piece(int x, int w, Piece piece) {
    for (int done = 0; done < w;) {
        const int column = (x + done) & int(VRAM_WIDTH - 1);
        const int count = std::min(w - done, int(VRAM_WIDTH) - column);
        piece(column, done, count);
        done += count;
    }
}

// --- one row of pixels ---

// Eight VRAM pixels, the unit of all pixel arithmetic.
typedef u16 Pixels __attribute__((vector_size(16)));
constexpr u32 BLOCK = 8;

// A row's texels and colours on their way to the canvas. They start at the block that holds the row's first pixel, so
// they line up with the canvas.
struct RowBuffer {
    Pixels texels[VRAM_WIDTH * MAX_SCALE / BLOCK + 1];
    Pixels colors[VRAM_WIDTH * MAX_SCALE / BLOCK + 1];

    u16* texels_at(int x) { return reinterpret_cast<u16*>(texels) + (x & (BLOCK - 1)); }
    u16* colors_at(int x) { return reinterpret_cast<u16*>(colors) + (x & (BLOCK - 1)); }
};
extern RowBuffer g_rows[2];

// How a primitive's pixels reach a canvas, chosen once for the whole primitive.
struct Painter {
    // Pixels x0 to x1 - 1; at least one.
    void (*paint)(const Painter& painter, const RowBuffer& from, u16* row, int x0, int x1);
    bool one_color;
    Pixels color; // when one_color is set, otherwise the row buffer has them
    Pixels set_mask;
};
Painter painter_for_color(u16 color);
Painter painter_for_colors();
Painter painter_for_texels(bool raw); // in the current modulation
Painter painter_for_shaded_texels();  // modulated by the row's colours

// --- textures ---

// Texture coordinates with all their whole part in the top byte: they wrap at 256 by themselves.
struct TexelWalk {
    u64 u, v, du, dv;
};
constexpr int TEXEL_FRACTION_BITS = 56;

struct Texture {
    const u16* page_row; // first row of the page
    int page_x;
    const u16* clut_row;
    int clut_x;
    int colors; // 0 4-bit, 1 8-bit, 2 direct
    u8 window_and_x, window_or_x, window_and_y, window_or_y;
    void (*sample)(const Texture& texture, u16* out, int count, TexelWalk walk);
};
Texture soft_texture(u16 texpage, u16 clut_x, u16 clut_y);
u16 soft_texel(const Texture& texture, int u, int v); // coordinates & 255
// Whether drawing from (x0, y0) to just before (x1, y1) may change the texture or its palette on the way. Then pixels
// go one at a time: each shows what the one before it left.
bool soft_draws_over_texture(const Canvas& canvas, const Texture& texture, int x0, int y0, int x1, int y1);
// Weighted mean of the four texels around a position; texel n's centre lies at n + 0.5.
u16 soft_texel_filtered(const Texture& texture, float u, float v);
// What the filter adds to a position, so that a texel keeps its own colour at its middle pixel.
inline float filter_bias(int scale) { return 0.5f / float(scale) - 1.0f / 64.0f; }

// --- arithmetic on colours, for one pixel (u32) or eight (Pixels) ---

// Red and blue have a free bit above them when green is away, and the other way round: carries and borrows
// land there and tell which channels left their range.
constexpr int RED_BLUE = 0x7C1F, RED_BLUE_GUARD = 0x8020;
constexpr int GREEN = 0x03E0, GREEN_GUARD = 0x0400;

template <typename T> inline T add_channels(T back, T front) {
    const T rb = (back & RED_BLUE) + (front & RED_BLUE), g = (back & GREEN) + (front & GREEN);
    const T rb_over = rb & RED_BLUE_GUARD, g_over = g & GREEN_GUARD;
    return ((rb | (rb_over - (rb_over >> 5))) & RED_BLUE) | ((g | (g_over - (g_over >> 5))) & GREEN);
}

template <typename T> inline T subtract_channels(T back, T front) {
    const T rb = ((back & RED_BLUE) | RED_BLUE_GUARD) - (front & RED_BLUE);
    const T g = ((back & GREEN) | GREEN_GUARD) - (front & GREEN);
    const T rb_fits = rb & RED_BLUE_GUARD, g_fits = g & GREEN_GUARD;
    return (rb & (rb_fits - (rb_fits >> 5))) | (g & (g_fits - (g_fits >> 5)));
}

// Both without their mask bits.
template <typename T> inline T blend_colors(int mode, T back, T front) {
    switch (mode) {
    case 0: return (back & front) + (((back ^ front) & 0x7BDE) >> 1);
    case 1: return add_channels(back, front);
    case 2: return subtract_channels(back, front);
    default: return add_channels(back, (front >> 2) & 0x1CE7);
    }
}

inline u16 modulate_color(u32 texel, u32 color) {
    const auto channel = [&](int shift) {
        const u32 value = ((texel >> shift) & 31) * ((color >> shift) & 31) >> 4;
        return (value < 31 ? value : 31) << shift;
    };
    return u16(channel(0) | channel(5) | channel(10));
}

// One untextured pixel by the current settings.
inline void soft_plot(u16* pixel, u16 color) {
    const u32 back = *pixel;
    if (g_soft.check_mask && (back & MASK_BIT)) return;
    u32 value = g_soft.blend ? blend_colors<u32>(g_soft.blend_mode, back & 0x7FFF, color & 0x7FFF) : color;
    if (g_soft.set_mask) value |= MASK_BIT;
    *pixel = u16(value);
}

inline u32 scanout_color(u32 pixel) {
    const u32 r = pixel & 31, g = (pixel >> 5) & 31, b = (pixel >> 10) & 31;
    return 0xFF000000u | (r << 3 | r >> 2) << 16 | (g << 3 | g >> 2) << 8 | (b << 3 | b >> 2);
}
