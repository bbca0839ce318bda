// A rectangle of video memory. Both corners belong to it.
#pragma once

#include "runtime/include/console.h"

#include <algorithm>

struct VramRect {
    int x0 = 0, y0 = 0, x1 = -1, y1 = -1;

    bool valid() const { return x0 <= x1 && y0 <= y1; }
    int width() const { return x1 - x0 + 1; }
    int height() const { return y1 - y0 + 1; }
    // Grows to the smallest rectangle around both.
    void add(const VramRect& r) {
        if (!r.valid()) return;
        *this = valid() ? VramRect{std::min(x0, r.x0), std::min(y0, r.y0), std::max(x1, r.x1), std::max(y1, r.y1)} : r;
    }
    VramRect clipped(const VramRect& r) const {
        return {std::max(x0, r.x0), std::max(y0, r.y0), std::min(x1, r.x1), std::min(y1, r.y1)};
    }
    VramRect moved(int x, int y) const { return {x0 + x, y0 + y, x1 + x, y1 + y}; }
    bool overlaps(const VramRect& r) const { return valid() && r.valid() && clipped(r).valid(); }
    bool has(const VramRect& r) const { return clipped(r) == r; }
    bool operator==(const VramRect&) const = default;
};
constexpr VramRect ALL_VRAM = {0, 0, VRAM_W - 1, VRAM_H - 1};
inline VramRect vram_rect(int x, int y, int w, int h) { return {x, y, x + w - 1, y + h - 1}; }
// Returns true if the rectangle is completely inside VRAM. Accepts any numbers, because requests come from outside the program.
inline bool inside_vram(int x, int y, int w, int h) {
    return x >= 0 && y >= 0 && w > 0 && h > 0 && w <= VRAM_W - x && h <= VRAM_H - y;
}

// Splits a rectangle where it wraps around at VRAM's edges, and calls piece(rectangle) for each part.
template <typename Piece> void each_part(int x, int y, int w, int h, Piece piece) {
    const VramRect r = vram_rect(x & (VRAM_W - 1), y & (VRAM_H - 1), std::min(w, VRAM_W), std::min(h, VRAM_H));
    for (int dy : {0, VRAM_H})
        for (int dx : {0, VRAM_W}) {
            const VramRect part = r.moved(-dx, -dy).clipped(ALL_VRAM);
            if (part.valid()) piece(part);
        }
}
