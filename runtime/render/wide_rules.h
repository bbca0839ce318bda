// What the widescreen engine tells the renderers about the next primitives before they are drawn, and the layout of the wide
// pictures.
#pragma once

#include "common/types.h"
#include "runtime/render/vram_rect.h"

struct WideRules {
    bool stretch = true; // backdrops are widened to fill the picture
    // If true, `backdrop` identifies backdrops. If false, backdrops are untagged primitives within the console's picture.
    bool by_phase = true;
    u8 backdrop = 0;        // 0: isn't a backdrop; 1: stretched as a whole; 2: only the part beyond the middle is stretched
    bool tagged = false;    // a mod, a plugin or translated code has tagged the primitive
    bool shows_vram = true; // the middle of the wide picture is the same as the console's picture
    // Factor in percent by which backdrops are stretched. If it is 0, they fill the picture's width. Backdrops that are only
    // stretched beyond the middle use edge_percent instead, unless that is 0.
    i16 stretch_percent = 0, edge_percent = 0;
    i16 slack = 24; // if by_phase is false: how far backdrops may reach beyond the console's picture
    i16 shift = 0;  // columns by which primitives are moved to the right in the wide picture
};
extern WideRules g_wide_rules;

// Moves the console's picture within the wide one. The padded columns stay empty.
struct WideView {
    bool is_on = false;
    int shift = 0, pad_left = 0, pad_right = 0;
    bool operator==(const WideView&) const = default;
};
inline WideView wide_view(int enabled, int shift, int pad_left, int pad_right) {
    return enabled ? WideView{true, shift, pad_left, pad_right} : WideView();
}

// Maps the columns of a display buffer in VRAM to the columns of its wide picture.
struct WideLayout {
    // Width of the picture, and how many columns it adds on each side. The width is 0 if there is no wide picture.
    int width = 0, margin = 0;
    int key = 0; // first VRAM column of the buffer that is drawn into
    WideView view;

    WideLayout at(int other_key) const { return {width, margin, other_key, view}; }
    int inner() const { return width - 2 * margin; }
    int offset() const { return margin + view.shift - key; } // added to a column of VRAM, gives the picture's column
    float middle() const { return float(key) + float(inner()) / 2; }
    // Returns the part of the wide picture that may be drawn into while `area` is the drawing area.
    VramRect drawn(const VramRect& area) const {
        return {std::max(view.pad_left, 0), area.y0, width - std::max(view.pad_right, 0) - 1, area.y1};
    }
    // Returns the factor by which backdrops are wider than the console's picture.
    float stretch(const WideRules& rules) const {
        if (inner() <= 0) return 1;
        return rules.stretch_percent > 0 ? float(rules.stretch_percent) / 100 : float(width) / float(inner());
    }
    // Returns true if a shape isn't moved and fills the console's picture in width. It then has to fill the margins as well.
    bool covered_by(int x, int w, const WideRules& rules) const {
        return !rules.shift && inner() >= 1 && x <= key && x + w >= key + inner();
    }
    // Returns true if the middle of the wide picture is the same as VRAM's. It is then copied from VRAM whenever it is shown.
    // Otherwise the middle is drawn separately, and uploads, copies and fills, which only change VRAM, have to be copied there.
    bool shows_vram(const WideRules& rules) const { return rules.shows_vram && !view.is_on; }
    // Splits a rectangle of VRAM into the parts that the wide picture shows. Calls piece(part, first column in the picture) for
    // each.
    template <typename Piece> void each_piece(const VramRect& rect, Piece piece) const {
        for (const int first : {key, key - VRAM_W}) { // buffers may wrap around at VRAM's right edge
            const int column = at(first).offset();
            const VramRect shown = {std::max(first, view.pad_left - column), 0,
                                    std::min(first + inner(), width - view.pad_right - column) - 1, VRAM_H - 1};
            if (const VramRect part = shown.clipped(rect); part.valid()) piece(part, part.x0 + column);
        }
    }
    // Returns the part of VRAM that has to be up to date before a shape with this box is drawn. It may be larger than the box,
    // because backdrops are stretched, and only VRAM's own picture is clipped at the sides of the drawing area.
    VramRect drawn_over(const VramRect& box, const VramRect& area, const WideRules& rules) const {
        VramRect rect = box.clipped(area);
        const int top = std::max(box.y0, area.y0), bottom = std::min(box.y1, area.y1);
        if (!shows_vram(rules)) rect.add({key, top, key + inner() - 1, bottom});
        return rect;
    }
};
