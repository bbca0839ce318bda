// What the widescreen engine knows about the primitives that follow; it writes this before they are drawn. And what renderers
// go by when they show the wide pictures that come of it.
#pragma once

#include "common/types.h"
#include "runtime/render/vram_rect.h"

struct WideRules {
    bool stretch = true;    // backdrops are stretched over the whole width
    bool by_phase = true;   // `backdrop` decides; else what lies within the console's picture and isn't tagged
    u8 backdrop = 0;        // 0 no; 2: only what lies beyond the middle is stretched
    bool tagged = false;    // belongs to the scene or the display
    bool shows_vram = true; // the middle is as the console's picture
    i16 stretch_percent = 0, edge_percent = 0; // 0: to the picture's width
    i16 slack = 24;                            // how far beyond the console's picture such things may reach
    i16 shift = 0;                             // columns that the wide picture shows it aside of its place in VRAM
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

// Where the columns of a display buffer lie in its wide picture.
struct WideLayout {
    int width = 0, margin = 0; // of the picture, and of what it has more on each side; width 0: there is none
    int key = 0;               // the first column in VRAM of the buffer that is drawn into
    WideView view;

    WideLayout at(int other_key) const { return {width, margin, other_key, view}; }
    int inner() const { return width - 2 * margin; }
    int offset() const { return margin + view.shift - key; } // from VRAM's columns to the picture's
    float middle() const { return float(key) + float(inner()) / 2; }
    // Where a drawing area shows.
    VramRect drawn(const VramRect& area) const {
        return {std::max(view.pad_left, 0), area.y0, width - std::max(view.pad_right, 0) - 1, area.y1};
    }
    // How much wider a backdrop is than the console's picture.
    float stretch(const WideRules& rules) const {
        if (inner() <= 0) return 1;
        return rules.stretch_percent > 0 ? float(rules.stretch_percent) / 100 : float(width) / float(inner());
    }
    // What fills the console's picture fills the margins as well.
    bool covered_by(int x, int w, const WideRules& rules) const {
        return !rules.shift && inner() >= 1 && x <= key && x + w >= key + inner();
    }
    // What a guest sends, copies or fills is in VRAM alone. So the middle of a wide picture comes from there when it is shown,
    // unless it looks different: then it is drawn anew, and has to be given each of these.
    bool shows_vram(const WideRules& rules) const { return rules.shows_vram && !view.is_on; }
    // piece(part of a rectangle in VRAM, its first column in the picture)
    template <typename Piece> void each_piece(const VramRect& rect, Piece piece) const {
        for (const int first : {key, key - VRAM_W}) { // buffers go on at VRAM's left edge
            const int column = at(first).offset();
            const VramRect shown = {std::max(first, view.pad_left - column), 0,
                                    std::min(first + inner(), width - view.pad_right - column) - 1, VRAM_H - 1};
            if (const VramRect part = shown.clipped(rect); part.valid()) piece(part, part.x0 + column);
        }
    }
    // Where it matters what VRAM shows before something is drawn there: backdrops are stretched, and only VRAM's own picture
    // ends at the drawing area's sides.
    VramRect drawn_over(const VramRect& box, const VramRect& area, const WideRules& rules) const {
        VramRect rect = box.clipped(area);
        const int top = std::max(box.y0, area.y0), bottom = std::min(box.y1, area.y1);
        if (!shows_vram(rules)) rect.add({key, top, key + inner() - 1, bottom});
        return rect;
    }
};
