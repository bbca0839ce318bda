// What the renderers on the graphics card have in common: what changed in video memory and still has to reach the card,
// which texels a primitive shows, and what can be drawn at once.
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
    bool full() const { return m_rects.size() == MOST; }
    // Joins what covers nothing else together. In a full list all become one rectangle; so send what is in there first.
    void add(const VramRect& rect);
    bool meet(const VramRect& rect) const; // which may go on beyond VRAM's right edge, at its left
    bool have(const VramRect& rect) const; // all of it, in one piece
    std::vector<VramRect> take();          // all of them, in no order that matters
    const std::vector<VramRect>& rects() const { return m_rects; }

private:
    static constexpr size_t MOST = 64;
    std::vector<VramRect> m_rects;
};

// --- Drawn by the card ---

// Where textures don't know yet what was drawn. A box for each texture page: one around a picture and a texture far from it
// would have all that lies between them. Rectangles that are asked for may go on beyond VRAM's right edge, at its left.
class DrawnPages {
public:
    void add(const VramRect& rect);
    bool has(const VramRect& rect) const;
    std::vector<VramRect> take(const VramRect& rect); // the boxes there, which are known from now on
    VramRect around() const;                          // all boxes

private:
    std::array<VramRect, 32> m_boxes;
};

// VRAM that a primitive's texels come from, within their limits or the guest's texture window; and its palette.
VramRect texels_shown(const GpuTexture& texture, const TextureLimits& limits, u32 window);
VramRect palette_shown(const GpuTexture& texture); // not valid: there is none

// --- Copies ---

struct VramCopy { // may wrap round at VRAM's edges
    int sx, sy, dx, dy, w, h;
    bool mask_set, mask_check;
    int left = 0; // the column where its source stands once it was read

    bool repeats() const; // it goes on down over its own source
    // Nobody asks for mask bits now: stencils can learn later which it brought, and it is drawn once instead of twice.
    bool stencil_waits() const { return !mask_set && !mask_check; }

    // part(rectangle, where in the copy it lies)
    template <typename Part> void each_source(Part part) const { each(sx, sy, part); }
    template <typename Part> void each_destination(Part part) const { each(dx, dy, part); }

private:
    template <typename Part> void each(int x, int y, Part part) const {
        each_part(x, y, w, h, [&](const VramRect& r) { part(r, (r.x0 - x) & (VRAM_W - 1), (r.y0 - y) & (VRAM_H - 1)); });
    }
};
std::array<float, 4> copy_repeat(const VramCopy& copy, int left); // for copied_from() in copies.glsl

// Copies that wait to be made together: first all sources are read, side by side, then all is written.
class PendingCopies {
public:
    bool add(VramCopy copy, int columns); // that there is room for; false: those before have to be made first
    std::vector<VramCopy> take();         // they don't overlap, and go by the same mask bits

private:
    std::vector<VramCopy> m_copies;
    std::vector<VramRect> m_written;
};

// --- Edges ---

// How far inside its corner each of the console's pixels is sampled. Edges that run through corners belong to the
// pixels right of them, steep or not: so there is much less of it down than to the right.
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
// A line as a band, one of the console's pixels high (or wide, if it is steep), which covers the corners of just those pixels that
// the console steps through. An upright line covers all of them. Four triangles.
std::array<LineCorner, 12> line_triangles(int x0, int y0, int x1, int y1);

// --- Texels ---

// Which texels a primitive shows, and how far the coordinates at its corners are moved: texels change just where the console
// samples them, and a card's sums err.
struct ShownTexels {
    TextureLimits limits;
    float shift_u, shift_v;
};
enum TexelFilter { NO_FILTER, BILINEAR, EDGE_DIRECTED };
// `scale`: the surface's pixels for one of the console's.
ShownTexels shown_texels(const GpuShape& shape, int scale, TexelFilter filter);

// --- Batches ---

// How a batch blends. All but taking away goes together: each vertex says how much of what lies beneath stays.
enum BatchBlending { BLEND_NONE, BLEND_MIXED, BLEND_SUBTRACT };
inline BatchBlending blending_of(int semi) { return semi < 0 ? BLEND_NONE : semi == 2 ? BLEND_SUBTRACT : BLEND_MIXED; }
inline bool blend_together(BatchBlending a, BatchBlending b) { return a == b || (a != BLEND_SUBTRACT && b != BLEND_SUBTRACT); }

// Textured triangles that are drawn in two passes, by their texels' mask bits. That would mix up the order of those that
// overlap.
class TwoPassTriangles {
public:
    static bool needed(BatchBlending blending, bool mask_set, bool mask_check) {
        return blending == BLEND_SUBTRACT || (mask_check && !mask_set);
    }
    // False: this one has to wait for those before.
    template <typename Vertex> bool add(const Vertex v[3]) {
        return add(Triangle{{{v[0].x, v[0].y}, {v[1].x, v[1].y}, {v[2].x, v[2].y}}});
    }
    void clear() { m_triangles.clear(); }

private:
    struct Corner {
        double x, y; // exact products: 0 for corners that two triangles have in common
    };
    using Triangle = std::array<Corner, 3>;
    bool add(const Triangle& triangle);
    static bool side_parts(const Triangle& a, const Triangle& b);
    std::vector<Triangle> m_triangles;
};
