// Reads rectangles of VRAM, and describes what a draw samples.
#pragma once

#include "runtime/render/vram_rect.h"

#include <vector>

// Calls piece(rectangle) for each part of `r` that `cover` leaves visible: above, below, left and right of `cover`. The two
// rectangles must overlap.
template <typename Piece> void each_uncovered_part(const VramRect& r, const VramRect& cover, Piece piece) {
    const VramRect i = r.clipped(cover);
    const VramRect remains[] = {
        {r.x0, r.y0, r.x1, i.y0 - 1}, {r.x0, i.y1 + 1, r.x1, r.y1}, {r.x0, i.y0, i.x0 - 1, i.y1}, {i.x1 + 1, i.y0, r.x1, i.y1}};
    for (const VramRect& part : remains)
        if (part.valid()) piece(part);
}

// Returns a rectangle's words, row by row. The rectangle may wrap around VRAM's edges.
inline std::vector<u16> vram_words(const u16* vram, const VramRect& r) {
    std::vector<u16> words;
    words.reserve(size_t(r.width()) * r.height());
    for (int y = r.y0; y <= r.y1; y++) {
        const u16* row = vram + (y & (VRAM_H - 1)) * VRAM_W;
        const int first = std::min(r.width(), VRAM_W - r.x0);
        words.insert(words.end(), row + r.x0, row + r.x0 + first);
        words.insert(words.end(), row, row + r.width() - first);
    }
    return words;
}

// What a textured draw samples from a texture page. Both kinds of packs use this to find the draw's pictures.
struct HdTextureDrawQuery {
    u16 page_x = 0, page_y = 0;
    u8 mode = 0; // 0: 16 colors, 1: 256, 2: 15-bit colors without a palette
    u8 u_min = 0, u_max = 0, v_min = 0, v_max = 0;
    u16 clut_x = 0, clut_y = 0;
    const u16* vram = nullptr;
    u32 texels_per_word() const { return 4u >> mode; }
    bool operator==(const HdTextureDrawQuery&) const = default;
};
