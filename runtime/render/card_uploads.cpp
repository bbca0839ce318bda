#include "runtime/render/card_uploads.h"

void CardUploads::add(const VramRect& rect) {
    if (m_waiting.full()) flush();
    m_waiting.add(rect);
    std::erase_if(m_aside, [&](const Aside& a) { return a.rect.overlaps(rect); });
}

void CardUploads::send() {
    const u16* memory = m_card.memory();
    if (m_waiting.rects().empty() || !memory) return;
    m_card.finish(); // earlier draws belong below the upload, and used the old textures
    m_aside.clear();
    const std::vector<VramRect> rects = m_waiting.take();
    const bool sent = m_card.send(rects, memory, 0);
    for (const VramRect& r : rects) {
        if (m_unshown.full()) show();
        (sent ? m_unshown : m_waiting).add(r); // perhaps there is room later
    }
}

void CardUploads::show() {
    if (!m_unshown.rects().empty()) m_card.show(m_unshown.take());
}

void CardUploads::flush() {
    send();
    show();
}

void CardUploads::before_drawing_over(const VramRect& rect) {
    if (m_waiting.meet(rect) || m_unshown.meet(rect)) flush();
}

TexelsMoved CardUploads::before_showing(const VramRect& texels, const VramRect& palette) {
    if (!m_waiting.meet(texels) && !m_waiting.meet(palette)) return {};
    TexelsMoved moved;
    if (m_card.shows_texels() && put_aside(texels, &moved.texels) && put_aside(palette, &moved.palette)) return moved;
    send();
    m_room = m_unsent = {}; // the pending batch, which needed the extra rows, has been drawn
    return {};
}

// Puts the pending words of these texels into the card's extra rows, unless they are there already, and sets *moved. Returns
// false if there are too many texels, or if not all of them are pending uploads.
bool CardUploads::put_aside(const VramRect& shown, WordsMoved* moved) {
    constexpr int LARGEST = 64 * 256; // words: a page of 16 colors
    constexpr size_t MOST = 256;      // entries, which all have to be searched
    if (!m_waiting.meet(shown)) return true;
    const auto known = std::find_if(m_aside.rbegin(), m_aside.rend(), [&](const Aside& a) { return a.rect.has(shown); });
    if (known != m_aside.rend()) {
        *moved = known->moved;
        return true;
    }
    const int w = shown.width(), h = shown.height();
    if (m_aside.size() == MOST || w * h > LARGEST || !m_waiting.have(shown)) return false;
    if (m_room.width() < w || m_room.height() < h) m_room = vram_rect(0, m_room.y1 + 1, VRAM_W, h);
    if (m_room.y1 >= VRAM_H) return false;

    m_words.resize(VRAM_W * VRAM_H);
    const VramRect to = vram_rect(m_room.x0, m_room.y0, w, h);
    for (int y = 0; y < h; y++)
        std::copy_n(m_card.memory() + (shown.y0 + y) * VRAM_W + shown.x0, w, m_words.data() + (to.y0 + y) * VRAM_W + to.x0);
    m_room.x0 += w;
    m_unsent.add(to);
    *moved = {to.x0 - shown.x0, VRAM_H + to.y0 - shown.y0};
    m_aside.push_back({shown, *moved});
    return true;
}

void CardUploads::before_textured_batch() {
    if (m_unsent.valid() && m_card.send({m_unsent}, m_words.data(), VRAM_H)) m_unsent = {};
}
