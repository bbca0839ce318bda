#include "runtime/render/card_uploads.h"

void CardUploads::add(const VramRect& rect) {
    if (waiting_.full()) flush();
    waiting_.add(rect);
    std::erase_if(aside_, [&](const Aside& a) { return a.rect.overlaps(rect); });
}

void CardUploads::send() {
    const u16* memory = card_.memory();
    if (waiting_.rects().empty() || !memory) return;
    // Pending draws have to be finished first. They are below the upload, and use the old textures.
    card_.finish();
    aside_.clear();
    const std::vector<VramRect> rects = waiting_.take();
    const bool sent = card_.send(rects, memory, 0);
    for (const VramRect& r : rects) {
        if (unshown_.full()) show();
        // If the card had no room for the words, the area keeps waiting, and is sent again later.
        (sent ? unshown_ : waiting_).add(r);
    }
}

void CardUploads::show() {
    if (!unshown_.rects().empty()) card_.show(unshown_.take());
}

void CardUploads::flush() {
    send();
    show();
}

void CardUploads::before_drawing_over(const VramRect& rect) {
    if (waiting_.overlaps(rect) || unshown_.overlaps(rect)) flush();
}

TexelsMoved CardUploads::before_showing(const VramRect& texels, const VramRect& palette) {
    if (!waiting_.overlaps(texels) && !waiting_.overlaps(palette)) return {};
    TexelsMoved moved;
    if (card_.shows_texels() && put_aside(texels, &moved.texels) && put_aside(palette, &moved.palette)) return moved;
    send();
    room_ = unsent_ = {}; // the extra rows are free, because the batch that needed them has been drawn
    return {};
}

// Puts the pending words of these texels into the card's extra rows, unless they are there already, and sets *moved. Returns
// false if there are too many texels, or if not all of them are pending uploads.
bool CardUploads::put_aside(const VramRect& shown, WordsMoved* moved) {
    constexpr int LARGEST = 64 * 256; // in words; the size of a texture page with 16 colors
    constexpr size_t MOST = 256;      // most entries in aside_, because all of them have to be searched
    if (!waiting_.overlaps(shown)) return true;
    const auto known = std::find_if(aside_.rbegin(), aside_.rend(), [&](const Aside& a) { return a.rect.has(shown); });
    if (known != aside_.rend()) {
        *moved = known->moved;
        return true;
    }
    const int w = shown.width(), h = shown.height();
    if (aside_.size() == MOST || w * h > LARGEST || !waiting_.contains(shown)) return false;
    if (room_.width() < w || room_.height() < h) room_ = vram_rect(0, room_.y1 + 1, VRAM_W, h);
    if (room_.y1 >= VRAM_H) return false;

    words_.resize(VRAM_W * VRAM_H);
    const VramRect to = vram_rect(room_.x0, room_.y0, w, h);
    for (int y = 0; y < h; y++)
        std::copy_n(card_.memory() + (shown.y0 + y) * VRAM_W + shown.x0, w, words_.data() + (to.y0 + y) * VRAM_W + to.x0);
    room_.x0 += w;
    unsent_.add(to);
    *moved = {to.x0 - shown.x0, VRAM_H + to.y0 - shown.y0};
    aside_.push_back({shown, *moved});
    return true;
}

void CardUploads::before_textured_batch() {
    if (unsent_.valid() && card_.send({unsent_}, words_.data(), VRAM_H)) unsent_ = {};
}
