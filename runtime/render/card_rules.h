// What the renderers on the graphics card have in common: tracking which changes in VRAM the card still lacks, which texels a
// primitive shows, and what can be drawn in one batch.
#pragma once

#include "common/types.h"
#include "runtime/render/software.h"
#include "runtime/render/vram_rect.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

// --- Changed in memory ---

class VramUploads {
public:
    bool full() const { return rects_.size() == MOST; }
    // Adds a rectangle, merged with another if their union covers nothing else. If the list is full, all become one rectangle;
    // to avoid that, send them first.
    void add(const VramRect& rect);
    bool overlaps(const VramRect& rect) const; // whether any overlaps `rect`, which may wrap around at VRAM's right edge
    bool contains(const VramRect& rect) const; // whether a single one contains all of `rect`
    std::vector<VramRect> take();              // removes and returns all of them, in any order
    const std::vector<VramRect>& rects() const { return rects_; }

private:
    static constexpr size_t MOST = 64;
    std::vector<VramRect> rects_;
};

// --- Drawn by the card ---

// Areas that were drawn, but not yet copied to where textures are read. Each texture page has its own bounding box: a single
// one around a picture and a texture far from it would include everything in between. The rectangles in queries may wrap
// around at VRAM's right edge.
class DrawnPages {
public:
    void add(const VramRect& rect);
    bool has(const VramRect& rect) const;
    std::vector<VramRect> take(const VramRect& rect); // removes and returns the boxes that overlap `rect`
    VramRect around() const;                          // the bounding box of all

private:
    std::array<VramRect, 32> boxes_;
};

// The parts of VRAM that a primitive's texels (within their limits or the guest's texture window) and its palette come from.
VramRect texels_shown(const GpuTexture& texture, const TextureLimits& limits, u32 window);
VramRect palette_shown(const GpuTexture& texture); // not valid if there is no palette

// --- Copies ---

struct VramCopy { // may wrap around at VRAM's edges
    int sx, sy, dx, dy, w, h;
    bool mask_set, mask_check;
    int left = 0; // where its source begins, among the sources that are read side by side

    bool repeats() const; // whether it copies down onto its own source
    // Without mask options the stencil can be updated later, so the copy is drawn once instead of twice.
    bool stencil_waits() const { return !mask_set && !mask_check; }

    // Calls part(rectangle, its x and y within the copy).
    template <typename Part> void each_source(Part part) const { each(sx, sy, part); }
    template <typename Part> void each_destination(Part part) const { each(dx, dy, part); }

private:
    template <typename Part> void each(int x, int y, Part part) const {
        each_part(x, y, w, h, [&](const VramRect& r) { part(r, (r.x0 - x) & (VRAM_W - 1), (r.y0 - y) & (VRAM_H - 1)); });
    }
};
std::array<float, 4> copy_repeat(const VramCopy& copy, int left); // for copied_from() in copies.glsl

// Pending copies that are made together: first all sources are read, side by side, then all destinations are written.
class PendingCopies {
public:
    bool add(VramCopy copy, int columns); // `columns`: room for all sources; false: make the pending copies first
    std::vector<VramCopy> take();         // they don't overlap, and have the same mask options

private:
    std::vector<VramCopy> copies_;
    std::vector<VramRect> written_;
};

// --- Edges ---

// How far from its upper left corner each of the console's pixels is sampled. An edge through a corner belongs to the pixel on
// its right, whether steep or not, so the vertical distance is much smaller than the horizontal one.
constexpr float CORNER_X = 1.0f / 64, CORNER_Y = 1.0f / 256;

// --- Triangles ---

template <typename Vertex> VramRect box_around(const Vertex* v, u32 count) {
    float x0 = v->x, y0 = v->y, x1 = x0, y1 = y0;
    for (u32 i = 1; i < count; i++) {
        x0 = std::min(x0, v[i].x), x1 = std::max(x1, v[i].x);
        y0 = std::min(y0, v[i].y), y1 = std::max(y1, v[i].y);
    }
    return {int(std::floor(x0)), int(std::floor(y0)), int(std::ceil(x1)), int(std::ceil(y1))};
}

struct LineCorner {
    float x, y;
    bool has_second_color; // of the line's two
};
// A line as a band of four triangles, one console pixel high (or wide, if it is steep). It covers the corners of exactly those
// pixels that the console draws; a horizontal or vertical line covers the whole pixels.
std::array<LineCorner, 12> line_triangles(int x0, int y0, int x1, int y1);

// --- Texels ---

// Which texels a primitive shows, and how far its texture coordinates are shifted. Texels change exactly where the console
// samples them, so without the shift a card's rounding errors would show.
struct ShownTexels {
    TextureLimits limits;
    float shift_u, shift_v;
};
enum TexelFilter { NO_FILTER, BILINEAR, EDGE_DIRECTED };
// `scale`: how many of the surface's pixels make up one of the console's, in each direction.
ShownTexels shown_texels(const GpuShape& shape, int scale, TexelFilter filter);

// --- Batches ---

// How a batch blends. All modes except subtraction can be mixed in one batch: each vertex says how much of the background
// stays.
enum BatchBlending { BLEND_NONE, BLEND_MIXED, BLEND_SUBTRACT };
inline BatchBlending blending_of(int semi) { return semi < 0 ? BLEND_NONE : semi == 2 ? BLEND_SUBTRACT : BLEND_MIXED; }
inline bool blend_together(BatchBlending a, BatchBlending b) { return a == b || (a != BLEND_SUBTRACT && b != BLEND_SUBTRACT); }

// Textured triangles that are drawn in two passes, depending on their texels' mask bits. Triangles that overlap can't be in one
// batch, because that would change their order.
class TwoPassTriangles {
public:
    static bool needed(BatchBlending blending, bool mask_set, bool mask_check) {
        return blending == BLEND_SUBTRACT || (mask_check && !mask_set);
    }
    // Returns false if the triangles that were added before have to be drawn first.
    template <typename Vertex> bool add(const Vertex v[3]) {
        return add(Triangle{{{v[0].x, v[0].y}, {v[1].x, v[1].y}, {v[2].x, v[2].y}}});
    }
    void clear() { triangles_.clear(); }

private:
    struct Corner {
        double x, y; // double, so that products are exact: 0 for corners that two triangles share
    };
    using Triangle = std::array<Corner, 3>;
    bool add(const Triangle& triangle);
    static bool side_separates(const Triangle& a, const Triangle& b);
    std::vector<Triangle> triangles_;
};
