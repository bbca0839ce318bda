// What the renderers on the graphics card have in common. This code tracks which changes in VRAM the card still lacks, finds
// out which texels a primitive shows, and decides what can be drawn in one batch.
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
    // Adds a rectangle. It is merged with another one if their union covers nothing else. If the list is full, all rectangles
    // are merged into one. To avoid that, send them first.
    void add(const VramRect& rect);
    // Returns whether any rectangle overlaps `rect`, which may wrap around at VRAM's right edge.
    bool overlaps(const VramRect& rect) const;
    // Returns whether a single rectangle contains all of `rect`.
    bool contains(const VramRect& rect) const;
    // Removes and returns all rectangles, in any order.
    std::vector<VramRect> take();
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
    VramRect around() const;                          // returns the bounding box of all areas

private:
    std::array<VramRect, 32> boxes_;
};

// Returns the parts of VRAM that a primitive's texels and its palette come from. The texels are within `limits` or the guest's
// texture window.
VramRect texels_shown(const GpuTexture& texture, const TextureLimits& limits, u32 window);
VramRect palette_shown(const GpuTexture& texture); // the result isn't valid if there is no palette

// --- Copies ---

struct VramCopy { // may wrap around at VRAM's edges
    int sx, sy, dx, dy, w, h;
    bool mask_set, mask_check;
    // Column at which the copy's source begins when the sources of several copies are read side by side.
    int left = 0;

    bool repeats() const; // returns whether it copies down onto its own source
    // Returns whether the stencil can be updated later. This is possible without mask options, and the copy is then drawn once
    // instead of twice.
    bool stencil_waits() const { return !mask_set && !mask_check; }

    // Calls part(rectangle, x, y) for each part of the source. x and y are the part's position within the copy.
    template <typename Part> void each_source(Part part) const { each(sx, sy, part); }
    template <typename Part> void each_destination(Part part) const { each(dx, dy, part); }

private:
    template <typename Part> void each(int x, int y, Part part) const {
        each_part(x, y, w, h, [&](const VramRect& r) { part(r, (r.x0 - x) & (VRAM_W - 1), (r.y0 - y) & (VRAM_H - 1)); });
    }
};
// Returns the argument `repeat` for copied_from() in copies.glsl.
std::array<float, 4> copy_repeat(const VramCopy& copy, int left);

// Pending copies that are made together: first all sources are read, side by side, then all destinations are written.
class PendingCopies {
public:
    // Returns false if the pending copies have to be made first. `columns` is the width that all sources may take up together.
    bool add(VramCopy copy, int columns);
    // Removes and returns all copies. None reads or writes what an earlier one writes, and all have the same mask options.
    std::vector<VramCopy> take();

private:
    std::vector<VramCopy> copies_;
    std::vector<VramRect> written_;
};

// --- Edges ---

// Where each of the console's pixels is sampled, as a distance from its upper left corner. An edge through a corner belongs to
// the pixel on its right, whether steep or not, so the vertical distance is much smaller than the horizontal one.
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
    // True if the corner has the second of the line's two colors.
    bool has_second_color;
};
// Returns a line as a band of four triangles. The band is one console pixel high, or one pixel wide if the line is steep. It
// covers the corners of exactly those pixels that the console draws. A horizontal or vertical line covers the whole pixels.
std::array<LineCorner, 12> line_triangles(int x0, int y0, int x1, int y1);

// --- Texels ---

// The texels that a primitive shows, and the shift of its texture coordinates. Texels change exactly where the console samples
// them, so without the shift a card's rounding errors would show.
struct ShownTexels {
    TextureLimits limits;
    float shift_u, shift_v;
};
enum TexelFilter { NO_FILTER, BILINEAR, EDGE_DIRECTED };
// `scale` is the number of surface pixels that make up a console pixel in each direction.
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
    // Adds a triangle. Returns false if the triangles that were added before have to be drawn first.
    template <typename Vertex> bool add(const Vertex v[3]) {
        return add(Triangle{{{v[0].x, v[0].y}, {v[1].x, v[1].y}, {v[2].x, v[2].y}}});
    }
    void clear() { triangles_.clear(); }

private:
    struct Corner {
        // Doubles, so that the products in side_separates() are exact. They must be exactly 0 for corners that two triangles
        // share.
        double x, y;
    };
    using Triangle = std::array<Corner, 3>;
    bool add(const Triangle& triangle);
    static bool side_separates(const Triangle& a, const Triangle& b);
    std::vector<Triangle> triangles_;
};
