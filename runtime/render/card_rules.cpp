#include "runtime/render/card_rules.h"

#include <numeric>
#include <utility>

// --- Changed in memory ---

void VramUploads::add(const VramRect& rect) {
    const VramRect r = rect.clipped(ALL_VRAM);
    if (!r.valid()) return;
    for (VramRect& known : rects_) {
        VramRect both = known;
        both.add(r);
        const bool same_columns = r.x0 == known.x0 && r.x1 == known.x1 && r.y0 <= known.y1 + 1 && r.y1 >= known.y0 - 1;
        const bool same_rows = r.y0 == known.y0 && r.y1 == known.y1 && r.x0 <= known.x1 + 1 && r.x1 >= known.x0 - 1;
        if (!same_columns && !same_rows && both != known && both != r) continue;
        known = both;
        return;
    }
    if (!full()) return rects_.push_back(r);
    VramRect all = r;
    for (const VramRect& known : rects_) all.add(known);
    rects_ = {all};
}

bool VramUploads::overlaps(const VramRect& rect) const {
    // Called for every primitive, so it skips checks whose result is known.
    const auto met = [&](const VramRect& part) {
        const auto overlaps = [&](const VramRect& r) {
            return (r.x0 <= part.x1) & (part.x0 <= r.x1) & (r.y0 <= part.y1) & (part.y0 <= r.y1);
        };
        return part.valid() && std::any_of(rects_.begin(), rects_.end(), overlaps);
    };
    return met(rect) || (rect.x1 >= VRAM_W && met(rect.moved(-VRAM_W, 0)));
}

bool VramUploads::contains(const VramRect& rect) const {
    return std::any_of(rects_.begin(), rects_.end(), [&](const VramRect& r) { return r.has(rect); });
}

std::vector<VramRect> VramUploads::take() { return std::exchange(rects_, {}); }

// --- Drawn by the card ---

constexpr int PAGE_W = 64, PAGE_H = 256, COLUMNS = VRAM_W / PAGE_W;

// Calls visit(number of the page, the rectangle's part in it) for each texture page that the rectangle touches.
template <typename Visit> static void each_page(const VramRect& rect, Visit visit) {
    const VramRect r = rect.clipped({0, 0, 2 * VRAM_W - 1, VRAM_H - 1});
    if (!r.valid()) return;
    for (int row = r.y0 / PAGE_H; row <= r.y1 / PAGE_H; row++)
        for (int column = r.x0 / PAGE_W; column <= r.x1 / PAGE_W; column++) {
            const VramRect part = r.clipped(vram_rect(column * PAGE_W, row * PAGE_H, PAGE_W, PAGE_H));
            visit(size_t(row * COLUMNS + column % COLUMNS), part.moved(column / COLUMNS * -VRAM_W, 0));
        }
}

void DrawnPages::add(const VramRect& rect) {
    each_page(rect.clipped(ALL_VRAM), [&](size_t page, const VramRect& part) { boxes_[page].add(part); });
}

bool DrawnPages::has(const VramRect& rect) const {
    bool found = false;
    each_page(rect, [&](size_t page, const VramRect& part) { found |= boxes_[page].overlaps(part); });
    return found;
}

std::vector<VramRect> DrawnPages::take(const VramRect& rect) {
    VramUploads boxes; // merges the boxes of a picture that covers several pages
    each_page(rect, [&](size_t page, const VramRect& part) {
        if (boxes_[page].overlaps(part)) boxes.add(std::exchange(boxes_[page], {}));
    });
    return boxes.take();
}

VramRect DrawnPages::around() const {
    VramRect all;
    for (const VramRect& box : boxes_) all.add(box);
    return all;
}

VramRect texels_shown(const GpuTexture& texture, const TextureLimits& limits, u32 window) {
    // A texture window replaces some of the coordinate's bits.
    const auto windowed = [](int& low, int& high, u32 mask, u32 offset) {
        if (!mask) return;
        low = int((mask & offset) * 8);
        high = low | (~int(mask * 8) & 255);
    };
    TextureLimits l = limits.in_page();
    windowed(l.u_min, l.u_max, window & 31, window >> 10 & 31);
    windowed(l.v_min, l.v_max, window >> 5 & 31, window >> 15 & 31);
    const int x = texture.page_x(), y = texture.page_y(), words = 2 - texture.colors();
    return {x + (l.u_min >> words), y + l.v_min, x + (l.u_max >> words), y + l.v_max};
}

VramRect palette_shown(const GpuTexture& texture) {
    constexpr int WORDS[] = {16, 256, 0};
    return vram_rect(texture.clut_x, texture.clut_y, WORDS[texture.colors()], 1);
}

// --- Triangles ---

std::array<LineCorner, 12> line_triangles(int x0, int y0, int x1, int y1) {
    const float dx = float(x1 - x0), dy = float(y1 - y0);
    const bool steep = std::abs(dy) > std::abs(dx);
    const float along = steep ? dy : dx, across = steep ? dx : dy;
    const float slope = along != 0 ? across / along : 0;
    // The middle of the band within a pixel. It runs through the points where pixels are sampled. Halfway between two pixels,
    // the console has already stepped to the next one, except in steep lines. The console draws from left to right.
    constexpr float HAIR = 1.0f / 128;
    const float sampled = steep ? CORNER_X - slope * CORNER_Y : CORNER_Y - slope * CORNER_X;
    const float middle = across == 0 ? 0.5f : sampled + std::copysign(HAIR, steep != (dx < 0) ? -across : across);
    // A cut across the band: one of its two ends, or the place where the color stops changing. The line's rightmost or lowest
    // pixel has a single color, so the color changes between the left or upper edges of the pixels at the ends.
    struct Cut {
        bool second_end;
        float reached; // position of the cut within that end's pixel, from 0 to 1
    };
    const bool back = along < 0;
    const Cut cuts[] = {{false, back ? 1.0f : 0.0f}, {!back, 0}, {true, back ? 0.0f : 1.0f}};
    const auto corner = [&](const Cut& cut, float side) {
        const float aside = middle + side + slope * cut.reached;
        return LineCorner{float(cut.second_end ? x1 : x0) + (steep ? aside : cut.reached),
                          float(cut.second_end ? y1 : y0) + (steep ? cut.reached : aside), cut.second_end};
    };
    const LineCorner a = corner(cuts[0], -0.5f), b = corner(cuts[1], -0.5f), c = corner(cuts[2], -0.5f);
    const LineCorner d = corner(cuts[0], 0.5f), e = corner(cuts[1], 0.5f), f = corner(cuts[2], 0.5f);
    return {a, b, d, b, d, e, b, c, e, c, e, f};
}

// --- Texels ---

namespace {

struct ShownRange {
    TexelRange range;
    float shift;
};

} // namespace

static ShownRange shown_range(const GpuShape& shape, int GpuCorner::*texel, int scale, TexelFilter filter) {
    constexpr double HAIR = 1.0 / 4096;
    const TexelAxis axis = sw_texel_axis(shape, texel);
    if (!axis.area) return {axis.all, 0.5f};

    const double right = double(axis.right) / double(axis.area), down = double(axis.down) / double(axis.area);
    const double corner = right * CORNER_X + down * CORNER_Y;
    const double moved = axis.moved(scale);
    // The bilinear filter moves to its pixel's center by itself. The edge-directed one does nothing at scale 1.
    if (filter != NO_FILTER)
        return {scale == 1 && filter == EDGE_DIRECTED ? axis.shown() : axis.filtered(),
                float(moved - corner - (filter == BILINEAR ? 0.5 / scale : 0))};
    if (shape.exact || (axis.right && axis.down)) return {axis.shown(), float(moved - corner + HAIR)};

    // At the corners of the surface's pixels a coordinate is a multiple of `part`. The shift is rounded to halfway between two
    // multiples, which leaves the most room for a card's rounding errors.
    const double part = double(std::gcd(axis.area, axis.right + axis.down)) / double(std::abs(axis.area) * scale);
    return {axis.shown(), float((std::floor(moved / part + HAIR) + 0.5) * part - corner)};
}

ShownTexels shown_texels(const GpuShape& shape, int scale, TexelFilter filter) {
    const ShownRange u = shown_range(shape, &GpuCorner::u, scale, filter);
    const ShownRange v = shown_range(shape, &GpuCorner::v, scale, filter);
    return {{u.range.low, v.range.low, u.range.high, v.range.high}, u.shift, v.shift};
}

// --- Copies ---

bool VramCopy::repeats() const {
    const int aside = (sx - dx) & (VRAM_W - 1), down = (dy - sy) & (VRAM_H - 1);
    return down && down < h && std::min(aside, VRAM_W - aside) < w;
}

std::array<float, 4> copy_repeat(const VramCopy& copy, int left) {
    const int aside = (copy.sx - copy.dx) & (VRAM_W - 1), down = (copy.dy - copy.sy) & (VRAM_H - 1);
    return {float(aside > VRAM_W / 2 ? aside - VRAM_W : aside), float(down ? down : VRAM_H), float(copy.w), float(left)};
}

bool PendingCopies::add(VramCopy copy, int columns) {
    constexpr size_t MOST = 64; // comparing with more copies would cost more than it saves
    if (!copies_.empty()) {
        const VramCopy& last = copies_.back();
        copy.left = last.left + last.w;
        bool waits = copies_.size() == MOST || copy.left + copy.w > columns || copy.mask_set != last.mask_set ||
                     copy.mask_check != last.mask_check;
        const auto meet = [&](const VramRect& part, int, int) {
            for (const VramRect& written : written_) waits |= part.overlaps(written);
        };
        copy.each_source(meet);
        copy.each_destination(meet);
        if (waits) return false;
    }
    copies_.push_back(copy);
    copy.each_destination([&](const VramRect& part, int, int) { written_.push_back(part); });
    return true;
}

std::vector<VramCopy> PendingCopies::take() {
    written_.clear();
    return std::exchange(copies_, {});
}

// --- Batches ---

// Returns whether one of the sides of `a` separates `a` from all of `b`.
bool TwoPassTriangles::side_separates(const Triangle& a, const Triangle& b) {
    for (size_t i = 0; i < 3; i++) {
        const Corner &from = a[i], &to = a[(i + 1) % 3];
        const auto side = [&](const Corner& p) { return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x); };
        const double inside = side(a[(i + 2) % 3]);
        if (std::all_of(b.begin(), b.end(), [&](const Corner& p) { return side(p) * inside <= 0; })) return true;
    }
    return false;
}

bool TwoPassTriangles::add(const Triangle& triangle) {
    constexpr size_t MOST = 64; // comparing with more triangles would cost more than it saves
    if (triangles_.size() == MOST) return false;
    for (const Triangle& other : triangles_)
        if (!side_separates(other, triangle) && !side_separates(triangle, other)) return false;
    triangles_.push_back(triangle);
    return true;
}
