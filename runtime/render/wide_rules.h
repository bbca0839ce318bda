// What the widescreen engine tells the renderers about the next primitives, before they are drawn; and the layout of the wide
// pictures that result.
#pragma once

#include "common/types.h"
#include "runtime/render/vram_rect.h"

struct WideRules {
    bool stretch = true;    // backdrops are widened to fill the picture
    bool by_phase = true;   // `backdrop` identifies them; if false, they are untagged primitives within the console's picture
    u8 backdrop = 0;        // 0 no; 1 stretched as a whole; 2 only what lies beyond the middle is stretched
    bool tagged = false;    // a mod, a plugin or translated code has tagged the primitive
    bool shows_vram = true; // the middle is the same as the console's picture
    i16 stretch_percent = 0, edge_percent = 0; // 0: to the picture's width
    i16 slack = 24;                            // without by_phase: how far backdrops may reach beyond the console's picture
    i16 shift = 0;                             // columns by which primitives are moved to the right in the wide picture
};
extern WideRules g_wide_rules;

// The console's picture is moved within the wide one, and some columns stay empty.
struct WideView {
    bool is_on = false;
    int shift = 0, pad_left = 0, pad_right = 0;
    bool operator==(const WideView&) const = default;
};
inline WideView wide_view(int enabled, int shift, int pad_left, int pad_right) {
    return enabled ? WideView{true, shift, pad_left, pad_right} : WideView();
}

// Where a display buffer's columns are in its wide picture.
struct WideLayout {
    int width = 0, margin = 0; // of the picture, and of what it adds on each side; width 0: there is none
    int key = 0;               // the first column in VRAM of the buffer that is drawn into
    WideView view;

    WideLayout at(int other_key) const { return {width, margin, other_key, view}; }
    int inner() const { return width - 2 * margin; }
    int offset() const { return margin + view.shift - key; } // from VRAM's columns to the picture's
    float middle() const { return float(key) + float(inner()) / 2; }
    // The part of the wide picture that a drawing area allows.
    VramRect drawn(const VramRect& area) const {
        return {std::max(view.pad_left, 0), area.y0, width - std::max(view.pad_right, 0) - 1, area.y1};
    }
    // How much wider a backdrop is than the console's picture.
    float stretch(const WideRules& rules) const {
        if (inner() <= 0) return 1;
        return rules.stretch_percent > 0 ? float(rules.stretch_percent) / 100 : float(width) / float(inner());
    }
    // Whether something fills the width of the console's picture; it then fills the margins as well.
    bool covered_by(int x, int w, const WideRules& rules) const {
        return !rules.shift && inner() >= 1 && x <= key && x + w >= key + inner();
    }
    // Uploads, copies and fills only change VRAM. So the middle of a wide picture is copied from VRAM when it is shown, unless
    // it has to look different: then it is drawn separately, and each of these changes has to be copied there.
    bool shows_vram(const WideRules& rules) const { return rules.shows_vram && !view.is_on; }
    // Calls piece(part of the rectangle in VRAM, its first column in the picture).
    template <typename Piece> void each_piece(const VramRect& rect, Piece piece) const {
        for (const int first : {key, key - VRAM_W}) { // buffers may wrap around at VRAM's right edge
            const int column = at(first).offset();
            const VramRect shown = {std::max(first, view.pad_left - column), 0,
                                    std::min(first + inner(), width - view.pad_right - column) - 1, VRAM_H - 1};
            if (const VramRect part = shown.clipped(rect); part.valid()) piece(part, part.x0 + column);
        }
    }
    // The part of VRAM that has to be up to date before something is drawn: backdrops are stretched, and only VRAM's own
    // picture is clipped at the drawing area's sides.
    VramRect drawn_over(const VramRect& box, const VramRect& area, const WideRules& rules) const {
        VramRect rect = box.clipped(area);
        const int top = std::max(box.y0, area.y0), bottom = std::min(box.y1, area.y1);
        if (!shows_vram(rules)) rect.add({key, top, key + inner() - 1, bottom});
        return rect;
    }
};
