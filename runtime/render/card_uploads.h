// What the guest sends into video memory, on its way to a card that draws: first its words, for textures, and later what
// they look like, for surfaces.
//
// A batch that is pending may still show a place's old words. Small textures and palettes that change meanwhile are put
// aside for it, into rows that the card has below VRAM's own.
#pragma once

#include "runtime/render/card_rules.h"

// How far from their place in VRAM the card has a primitive's words. `down` is 0 where they are at home.
struct WordsMoved {
    int right = 0, down = 0;
};
struct TexelsMoved {
    WordsMoved texels, palette;
};

class CardUploads {
public:
    static constexpr int CARD_ROWS = 2 * VRAM_H;

    // What each renderer does in its own way.
    struct Card {
        const u16* (*memory)(); // VRAM; null: the card doesn't draw yet
        bool (*shows_texels)(); // a batch with textures is pending
        void (*finish)();       // all that is pending reaches its surfaces
        // From a memory as wide as VRAM, `down` rows further down on the card. False: there is no room now.
        bool (*send)(const std::vector<VramRect>& rects, const u16* words, int down);
        void (*show)(const std::vector<VramRect>& rects); // the card's words, in its surfaces
    };
    explicit CardUploads(const Card& card) : m_card(card) {}

    void add(const VramRect& rect); // changed in memory
    void flush();                   // all of that reaches the card, and shows
    void show();                    // what the card has already
    void before_drawing_over(const VramRect& rect);
    // Before a primitive joins its batch. The rectangles may go on beyond VRAM's right edge, or be none.
    TexelsMoved before_showing(const VramRect& texels, const VramRect& palette);
    void before_textured_batch();
    const std::vector<VramRect>& waiting() const { return m_waiting.rects(); }

private:
    struct Aside {
        VramRect rect;
        WordsMoved moved;
    };
    void send();
    bool put_aside(const VramRect& shown, WordsMoved* moved);

    Card m_card;
    VramUploads m_waiting; // the card lacks these words
    VramUploads m_unshown; // the card has them, but its surfaces don't show them yet
    std::vector<Aside> m_aside;
    std::vector<u16> m_words;  // all that was put aside
    VramRect m_room, m_unsent; // in there: what is left of the lowest rows in use, and what the card lacks
};
