// Describes a triangle, a rectangle or a line. The GPU passes one GpuShape to the renderers for each primitive. Apart from the
// shape and the player's settings, drawing only depends on the wide picture's rules (wide_rules.h) and on a texture bank that a
// mod has selected (backend.h).
#pragma once

#include "common/types.h"
#include "runtime/render/vram_rect.h"

#include <algorithm>

constexpr u32 NEUTRAL_COLOR = 0x808080; // shows texels in their own colors

struct GpuCorner {
    int x, y;  // in VRAM pixels, including the drawing offset; may be outside VRAM
    int u, v;  // texel within the texture page
    u32 color; // 0xBBGGRR

    // Each of these is only valid if a flag is set in the shape: `exact`, `perspective` and `has_depth`, in this order.
    i32 exact_x, exact_y; // in pixels, 16.16 fixed point
    float weight;         // larger for nearer corners; used for textures in perspective
    float depth;

    // The corner's origin in the geometry engine, for generated pictures. Only valid if `seen` is set in the shape.
    u32 id; // identifies the same corner of an object in successive frames
    i32 seen_x, seen_y, seen_z;
    i32 plane; // distance from the eye to the projection plane
};

struct GpuTexture {
    u16 page = 0;               // bits 0-3: x / 64; bit 4: lower half of VRAM; bits 7-8: number of colors
    u16 clut_x = 0, clut_y = 0; // position of the palette in VRAM

    int page_x() const { return (page & 15) * 64; }
    int page_y() const { return (page >> 4 & 1) * 256; }
    int colors() const { return std::min(page >> 7 & 3, 2); } // 0: 16 colors, 1: 256 colors, 2: direct color without a palette
};

struct GpuMaskBits {
    bool set = false;   // sets the mask bit of every pixel that is written
    bool check = false; // doesn't change pixels whose mask bit is set

    bool operator==(const GpuMaskBits&) const = default;
};

// The chip's settings at the time of drawing.
struct GpuRules {
    int blending = -1; // the console's blending mode, 0 to 3, or -1 for opaque shapes
    GpuMaskBits mask = {};
    bool dither = false;    // true if dithering is enabled and applies to this shape
    u32 texture_window = 0; // the 20 bits of the console's command
    VramRect area = ALL_VRAM;
};

struct GpuShape {
    enum Kind : u8 { TRIANGLE, RECTANGLE, LINE } kind = TRIANGLE;
    bool shaded = false; // if false, the whole shape has the first corner's color
    bool textured = false;
    bool raw = false;         // texels keep their own colors, whatever the corners' colors are
    bool exact = false;       // corners have positions between the console's pixels
    bool perspective = false; // the weights of all corners are known
    bool has_depth = false;   // the depths of all corners are known
    bool seen = false;        // the origins of all corners in the geometry engine are known
    // The shape has more columns of texels than of pixels. Columns that would be skipped are mixed into their neighbors, so
    // that letters keep all their strokes.
    bool squeezed = false;
    GpuTexture texture = {};
    GpuRules rules = {};
    // A rectangle has two corners: its first pixel, and the one beyond its last. A line has its two ends.
    GpuCorner corner[3];

    struct Place {
        float x, y;
    };
    // Returns the position of a corner. It is precise if the shape is exact.
    Place place(int i) const {
        const GpuCorner& c = corner[i];
        return exact ? Place{float(c.exact_x) / 65536, float(c.exact_y) / 65536} : Place{float(c.x), float(c.y)};
    }
    u32 color(int i) const { return corner[shaded ? i : 0].color; }
    VramRect box() const { // smallest rectangle around the shape
        const GpuCorner &a = corner[0], &b = corner[1], &c = corner[kind == TRIANGLE ? 2 : 1];
        const int beyond = kind == RECTANGLE;
        return {std::min({a.x, b.x, c.x}), std::min({a.y, b.y, c.y}), std::max({a.x, b.x, c.x}) - beyond,
                std::max({a.y, b.y, c.y}) - beyond};
    }
};

// Convert colors between 0xBBGGRR and VRAM's 15-bit format.
inline u16 color15(u32 color) { return u16((color >> 3 & 31) | (color >> 11 & 31) << 5 | (color >> 19 & 31) << 10); }
inline u32 color24(u16 pixel) { return (pixel & 31) << 3 | (pixel >> 5 & 31) << 11 | (pixel >> 10 & 31) << 19; }
