// Declarations shared by the software renderer's files: its settings, the canvases that primitives are drawn into, and the
// painter, which draws spans of pixels in several stages.
#pragma once

#include "runtime/gpu/dirty_rows.h"
#include "runtime/gpu/gpu.h"
#include "runtime/render/soft_blending.h"
#include "runtime/render/software.h"

#include <algorithm>
#include <cmath>

constexpr u16 MASK_BIT = 0x8000;

// Data that the render thread writes with every primitive has cache lines of its own. If the emulation thread read anything
// else in these lines, both threads would keep waiting for them.
constexpr size_t CACHE_LINE = 64;

struct alignas(CACHE_LINE) SoftRenderer {
    u16* vram;
    u16* hires; // VRAM at the internal scale, or null if the scale is 1
    int scale = 1;
    bool filter_wanted, filter, faithful;
};
extern SoftRenderer g_soft;

// --- Canvases ---

// Pixels that primitives are drawn into. There are up to three canvases: VRAM, its shadow at the internal scale, and the
// current wide surface. Every primitive is drawn into all of them.
struct Canvas {
    enum Kind { VRAM, HIRES, WIDE } kind;
    u16* pixels;
    int stride; // in pixels, a multiple of BLOCK
    int scale;
    int shift;          // number of native pixels that is added to x
    int x1, y1, x2, y2; // clip rectangle in canvas pixels, inclusive; never larger than the canvas
    float stretch = 1;  // factor by which backdrops are widened around `center`, a column of VRAM
    int center = 0;

    int map_x(int x) const {
        if (stretch != 1) x = center + int(std::lround(float(x - center) * stretch));
        return (x + shift) * scale;
    }
    int map_y(int y) const { return y * scale; }
    u16* row(int y) const { return pixels + size_t(y) * stride; }
};
struct Canvases {
    Canvas list[3];
    int count;
    const Canvas* begin() const { return list; }
    const Canvas* end() const { return list + count; }
};
// Returns all canvases that are drawn into now. Their clip rectangles are limited to `area`.
Canvases soft_canvases(const VramRect& area);
// Copies VRAM into the shadow. Each native pixel becomes a square.
void soft_refresh_shadow();

bool soft_wide_canvas(const VramRect& area, Canvas* out); // returns false if there is no current wide surface
// Returns true if these columns span the console's picture in the current wide surface.
bool soft_covers_wide(int x, int w);
// Must be called when VRAM has changed in this rectangle for any reason other than drawing.
void soft_wide_note_vram(int x, int y, int w, int h);
void soft_wide_free();

// Splits a row of `w` pixels where VRAM wraps at its right edge. Calls piece(column, pixels before it, count) for each part.
template <typename Piece> inline void each_piece(int x, int w, Piece piece) {
    for (int done = 0; done < w;) {
        const int column = (x + done) & (VRAM_W - 1);
        const int count = std::min(w - done, VRAM_W - column);
        piece(column, done, count);
        done += count;
    }
}

// --- Attributes ---

// Values that vary over a primitive, in pairs of numbers. Colors go from 0 to 255, and blue has a pair to itself. The last two
// pairs are for perspective: the texture coordinates multiplied by the weight, and the weight.
enum Attribute { UV, RED_GREEN, BLUE, WALKS, WEIGHTED_UV = WALKS, WEIGHT, ATTRIBUTES };
typedef double Pair __attribute__((vector_size(16)));

// Attributes as functions of the position on the canvas. They are multiplied by the primitive's area, so that values that are
// integers at the corners stay integers everywhere, and nothing is rounded before the end.
struct Planes {
    struct Plane {
        Pair origin, per_x, per_y;
    };
    Plane list[ATTRIBUTES];
    double per_area;

    void set(int which, Pair value, int x, int y, Pair per_x, Pair per_y) {
        list[which] = {value - per_x * double(x) - per_y * double(y), per_x, per_y};
    }
    Pair at(int which, int x, int y) const {
        const Plane& plane = list[which];
        return (plane.origin + plane.per_x * double(x) + plane.per_y * double(y)) * per_area;
    }
    Pair per_pixel(int which) const { return list[which].per_x * per_area; }
};

// --- Spans ---

// Added to attributes, because fractions are truncated along a row, and a rounding error must not turn an integer into the next
// lower one. All other values are farther than this from the next integer.
constexpr double NUDGE = 0x1p-22;

// The value of an attribute along a row. The integer part is in the top byte, so that texture coordinates wrap at 256 by
// themselves.
typedef u64 FixedPair __attribute__((vector_size(16)));
struct Walk {
    FixedPair at, step;
};

// The pixels from x0 to x1 - 1 in a row of a canvas. A span has at least one pixel.
struct Span {
    u16* row;
    int y, x0, x1;
    u32 start; // index of the span's first pixel in the buffers
    Walk walks[WALKS];
};

// Number of pixels in a block. Pixels are computed up to 16 at a time, in whole blocks of a canvas row, so the buffers are read
// and written slightly beyond both ends of a span.
constexpr u32 BLOCK = 16;

// The spans of the primitive that is being drawn. Drawing has several stages, and each goes through all spans before the next
// one begins. This keeps the loops long and their settings in registers, and no stage has to wait for what the previous one has
// only just written.
struct alignas(CACHE_LINE) Spans {
    static constexpr u32 MOST = 64, MOST_PIXELS = 2048; // no span is added once one of these limits is reached
    static constexpr u32 SIZE = MOST_PIXELS + VRAM_W * SW_MOST_SCALE + 2 * BLOCK;
    u32 count, pixels;
    Span list[MOST];
    u32 positions[SIZE]; // positions of the texels
    u16 before[BLOCK], texels[SIZE];

    const Span* begin() const { return list; }
    const Span* end() const { return list + count; }
    bool full() const { return count == MOST || pixels >= MOST_PIXELS; }
    void clear() { count = pixels = 0; }
    Span& add(u16* row, int y, int x0, int x1) {
        Span& span = list[count++];
        span.row = row;
        span.y = y;
        span.x0 = x0;
        span.x1 = x1;
        span.start = pixels;
        pixels += u32(x1 - x0);
        return span;
    }
    // Makes the last span use the texels of the span before it. Only allowed for upright textures.
    void repeat_texels() {
        pixels = list[count - 1].start;
        list[count - 1].start = list[count - 2].start;
    }
};

// --- Textures ---

// Number of VRAM columns that a page and a palette take up, by the texture's colors.
constexpr int PAGE_WIDTH[] = {64, 128, 256}, CLUT_WIDTH[] = {16, 256, 0};

struct Texture {
    const u16* page_row; // first row of the page
    int page_x;
    const u16* clut_row;
    int clut_x;
    int colors; // 0: 4-bit, 1: 8-bit, 2: direct color
    u8 window_and_x, window_or_x, window_and_y, window_or_y;
    TextureLimits limits; // the filter doesn't sample texels beyond these limits
};
Texture soft_texture(const GpuShape& shape);
inline Pair texels_moved(const GpuShape& shape, const Canvas& canvas) {
    if (canvas.scale == 1) return Pair{} + 0.5;
    return Pair{sw_texel_axis(shape, &GpuCorner::u).moved(canvas.scale),
                sw_texel_axis(shape, &GpuCorner::v).moved(canvas.scale)};
}
// Returns true if drawing from (x0, y0) to just before (x1, y1) may change the texture or its palette. Pixels must then be
// drawn one at a time, because each may use what the previous one has changed.
bool soft_draws_over_texture(const Canvas& canvas, const Texture& texture, int x0, int y0, int x1, int y1);

// --- Painting ---

void soft_triangle(const GpuShape& shape);
void soft_rectangle(const GpuShape& shape);
void soft_line(const GpuShape& shape);

// One of the two edges that bound a triangle's rows.
struct Side {
    i64 x, step; // position in the next row, and its change per row; 32.32 fixed point

    int column() const { return int(x >> 32); }
    void advance(int rows) { x += step * rows; }
};

// Draws a primitive on a canvas. The stages are chosen once for the whole primitive, and are null if they aren't needed. The
// other members are the data that the stages share.
struct Painter {
    // Adds the spans of a triangle's rows from y to end - 1. Both sides must have been advanced to row y.
    void (*add_rows)(const Painter& painter, const Side sides[2], int y, int end);
    void (*sample)(const Painter& painter); // looks up the texels
    void (*paint)(const Painter& painter);
    u32 color; // 0xBBGGRR
    u16 set_mask;
    Texture texture;
    bool dithers;
    bool upright;     // all spans show the same columns of the texture, each from a single row
    bool perspective; // texture coordinates are interpolated with the corners' weights
    bool one_by_one;  // each pixel may change the texels of the next
    const Canvas* canvas;
    Planes planes;
    Spans& spans;

    explicit Painter(Spans& room) : spans(room) {}
};
Painter painter_for_color(const GpuShape& shape);
Painter painter_for_colors(const GpuShape& shape);
Painter painter_for_texels(const GpuShape& shape);        // for textured shapes with a single color
Painter painter_for_shaded_texels(const GpuShape& shape); // for textured shapes whose color changes along the row
void soft_sample_filtered(const Painter& painter);        // applies the bilinear filter
void soft_sample_squeezed(const Painter& painter);        // for upright textures with GpuShape::squeezed
void soft_paint_spans(const Painter& painter);            // paints all spans, and then clears them

// --- Arithmetic on colors ---

// Multiplies the texel's 5-bit channels by the 8-bit channels of `color`. 128 leaves a channel unchanged.
inline u16 modulate_color(u32 texel, u32 color) {
    const auto channel = [&](int i) { return std::min((texel >> 5 * i & 31) * (color >> 8 * i & 255) >> 7, 31u) << 5 * i; };
    return u16(channel(0) | channel(1) | channel(2));
}

inline u32 scanout_color(u32 pixel) {
    const u32 r = pixel & 31, g = (pixel >> 5) & 31, b = (pixel >> 10) & 31;
    return 0xFF000000u | (r << 3 | r >> 2) << 16 | (g << 3 | g >> 2) << 8 | (b << 3 | b >> 2);
}
