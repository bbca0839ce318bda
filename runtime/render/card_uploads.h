// Sends the guest's uploads to a card that draws: first VRAM's words, which textures use, and later their colors, for
// surfaces.
//
// A pending batch may still need the old words. If small textures and palettes change meanwhile, their new words go to extra
// rows that the card has below VRAM's own.
#pragma once

#include "runtime/render/card_rules.h"

// How far the card's copy of a primitive's words is from their place in VRAM. `down` is 0 if they are in that place.
struct WordsMoved {
    int right = 0, down = 0;
};
struct TexelsMoved {
    WordsMoved texels, palette;
};

class CardUploads {
public:
    static constexpr int CARD_ROWS = 2 * VRAM_H;

    // The functions that each renderer implements in its own way.
    struct Card {
        const u16* (*memory)(); // returns VRAM, or null while the card doesn't draw
        bool (*shows_texels)(); // returns whether a batch with textures is pending
        void (*finish)();       // draws everything that is pending
        // Uploads rectangles of `words`, which is as wide as VRAM. On the card, they are `down` rows further down. Returns
        // false if there is no room.
        bool (*send)(const std::vector<VramRect>& rects, const u16* words, int down);
        void (*show)(const std::vector<VramRect>& rects); // copies the card's words to its surfaces
    };
    explicit CardUploads(const Card& card) : card_(card) {}

    void add(const VramRect& rect); // notes that an area has changed in memory
    void flush();                   // sends all changes, and shows them in the surfaces
    void show();                    // only updates the surfaces
    void before_drawing_over(const VramRect& rect);
    // Call before adding a primitive to its batch. Returns where its texels and palette are on the card. The rectangles may
    // wrap around at VRAM's right edge, or be empty.
    TexelsMoved before_showing(const VramRect& texels, const VramRect& palette);
    void before_textured_batch();
    const std::vector<VramRect>& waiting() const { return waiting_.rects(); }

private:
    struct Aside {
        VramRect rect;
        WordsMoved moved;
    };
    void send();
    bool put_aside(const VramRect& shown, WordsMoved* moved);

    Card card_;
    VramUploads waiting_; // areas whose words the card lacks
    VramUploads unshown_; // areas whose words the card has, but doesn't show in its surfaces yet
    std::vector<Aside> aside_;
    std::vector<u16> words_; // all words that were put aside
    // Areas of words_: `room_` is what is left of the last rows in use, and `unsent_` is what the card doesn't have yet.
    VramRect room_, unsent_;
};
