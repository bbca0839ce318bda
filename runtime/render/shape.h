// What to draw, and how: the GPU passes the renderers one such record for each triangle, rectangle and line. Otherwise
// drawing only depends on the wide picture's rules (wide_rules.h) and a texture bank that a mod has selected (backend.h).
#pragma once

#include "common/types.h"
#include "runtime/render/vram_rect.h"

#include <algorithm>

constexpr u32 NEUTRAL_COLOR = 0x808080; // shows texels as they are

struct GpuCorner {
    int x, y;  // VRAM pixels, the drawing offset added; may lie beyond VRAM
    int u, v;  // texels of the page
    u32 color; // 0xBBGGRR

    // From precise geometry; only valid if the shape says so
    i32 exact_x, exact_y; // 16.16
    float weight;         // larger when nearer, for textures in perspective
    float depth;

    // For generated pictures: the corner's origin in the geometry engine
    u32 id; // the same in two frames for the same corner of an object
    i32 seen_x, seen_y, seen_z;
    i32 plane; // distance from the eye to the projection plane
};

struct GpuTexture {
    u16 page = 0;               // x / 64 in bits 0-3, lower half of VRAM bit 4, colors 7-8
    u16 clut_x = 0, clut_y = 0; // pixels

    int page_x() const { return (page & 15) * 64; }
    int page_y() const { return (page >> 4 & 1) * 256; }
    int colors() const { return std::min(page >> 7 & 3, 2); } // 0: palette of 16, 1: palette of 256, 2: direct
};

struct GpuMaskBits {
    bool set = false;   // sets the bit in all pixels that are written
    bool check = false; // leaves pixels alone that have the bit

    bool operator==(const GpuMaskBits&) const = default;
};

// The chip's settings at the time of drawing.
struct GpuRules {
    int blending = -1; // the console's blending mode, 0 to 3; -1: opaque
    GpuMaskBits mask = {};
    bool dither = false;    // enabled, and applies to this shape
    u32 texture_window = 0; // in the format of the console's command, 20 bits
    VramRect area = ALL_VRAM;
};

struct GpuShape {
    enum Kind : u8 { TRIANGLE, RECTANGLE, LINE } kind = TRIANGLE;
    bool shaded = false; // each corner has its own color; else the first one's counts
    bool textured = false;
    bool raw = false;         // texels as they are, whatever the colors
    bool exact = false;       // corners have precise positions, between the console's pixels
    bool perspective = false; // all weights are known
    bool has_depth = false;   // all depths are known
    bool seen = false;        // all corners' origins in the geometry engine are known
    bool squeezed = false;    // has more columns of texels than of pixels: those that would be skipped are mixed into their
                              // neighbors, so that letters keep all their strokes
    GpuTexture texture = {};
    GpuRules rules = {};
    GpuCorner corner[3]; // a rectangle's first pixel and the one beyond its last; a line's ends

    struct Place {
        float x, y;
    };
    Place place(int i) const { // of a corner: its precise position if it has one
        const GpuCorner& c = corner[i];
        return exact ? Place{float(c.exact_x) / 65536, float(c.exact_y) / 65536} : Place{float(c.x), float(c.y)};
    }
    u32 color(int i) const { return corner[shaded ? i : 0].color; }
    VramRect box() const { // around the shape
        const GpuCorner &a = corner[0], &b = corner[1], &c = corner[kind == TRIANGLE ? 2 : 1];
        const int beyond = kind == RECTANGLE;
        return {std::min({a.x, b.x, c.x}), std::min({a.y, b.y, c.y}), std::max({a.x, b.x, c.x}) - beyond,
                std::max({a.y, b.y, c.y}) - beyond};
    }
};

// Convert colors to and from VRAM's format.
inline u16 color15(u32 color) { return u16((color >> 3 & 31) | (color >> 11 & 31) << 5 | (color >> 19 & 31) << 10); }
inline u32 color24(u16 pixel) { return (pixel & 31) << 3 | (pixel >> 5 & 31) << 11 | (pixel >> 10 & 31) << 19; }
