// Rectangles of VRAM, 1024 x 512 words that go around at both edges, and what is left of one when another covers it.
#pragma once

#include "common/types.h"
#include "runtime/include/console.h"

#include <algorithm>
#include <array>
#include <vector>

struct VramArea {
    u32 x = 0, y = 0, w = 0, h = 0;

    bool empty() const { return !w || !h; }
    u32 right() const { return x + w; }
    u32 bottom() const { return y + h; }
    bool operator==(const VramArea&) const = default;
    bool meets(const VramArea& o) const { return x < o.right() && o.x < right() && y < o.bottom() && o.y < bottom(); }
    bool contains(const VramArea& o) const { return x <= o.x && y <= o.y && right() >= o.right() && bottom() >= o.bottom(); }
    VramArea with(const VramArea& o) const {
        if (empty()) return o;
        const u32 left = std::min(x, o.x), top = std::min(y, o.y);
        return {left, top, std::max(right(), o.right()) - left, std::max(bottom(), o.bottom()) - top};
    }
    VramArea cut_to(const VramArea& o) const { // empty where they don't meet
        if (!meets(o)) return {};
        const u32 left = std::max(x, o.x), top = std::max(y, o.y);
        return {left, top, std::min(right(), o.right()) - left, std::min(bottom(), o.bottom()) - top};
    }
};

// What a rectangle falls into; empty pieces are left out.
class VramPieces {
public:
    explicit VramPieces(const std::array<VramArea, 4>& pieces) {
        for (const VramArea& piece : pieces)
            if (!piece.empty()) pieces_[count_++] = piece;
    }
    const VramArea* begin() const { return pieces_.data(); }
    const VramArea* end() const { return pieces_.data() + count_; }

private:
    std::array<VramArea, 4> pieces_;
    size_t count_ = 0;
};

// The unbroken pieces of a rectangle that may reach around the edges.
inline VramPieces vram_pieces(u32 x, u32 y, u32 w, u32 h) {
    x %= VRAM_W, y %= VRAM_H;
    const u32 w0 = std::min(w, VRAM_W - x), h0 = std::min(h, VRAM_H - y);
    return VramPieces({{{x, y, w0, h0}, {0, y, w - w0, h0}, {x, 0, w0, h - h0}, {0, 0, w - w0, h - h0}}});
}

// What `cover` leaves of an area that it meets: above, below, left and right of it.
inline VramPieces vram_remains(const VramArea& a, const VramArea& cover) {
    const VramArea i = a.cut_to(cover);
    return VramPieces({{{a.x, a.y, a.w, i.y - a.y},
                        {a.x, i.bottom(), a.w, a.bottom() - i.bottom()},
                        {a.x, i.y, i.x - a.x, i.h},
                        {i.right(), i.y, a.right() - i.right(), i.h}}});
}

// An area's words, one row after the other. It may reach around the edges.
inline std::vector<u16> vram_words(const u16* vram, const VramArea& a) {
    std::vector<u16> words;
    words.reserve(size_t(a.w) * a.h);
    for (u32 y = a.y; y < a.bottom(); y++) {
        const u16* row = vram + y % VRAM_H * VRAM_W;
        const u32 first = std::min(a.w, VRAM_W - a.x);
        words.insert(words.end(), row + a.x, row + a.x + first);
        words.insert(words.end(), row, row + a.w - first);
    }
    return words;
}

// What a textured draw samples of a texture page, as both kinds of packs are asked.
struct HdTextureDrawQuery {
    u16 page_x = 0, page_y = 0;
    u8 mode = 0; // 0: 16 colours, 1: 256, 2: all
    u8 u_min = 0, u_max = 0, v_min = 0, v_max = 0;
    u16 clut_x = 0, clut_y = 0;
    const u16* vram = nullptr;
    u32 texels_per_word() const { return 4u >> mode; }
    bool operator==(const HdTextureDrawQuery&) const = default;
};
