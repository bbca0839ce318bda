// The widescreen engine: which pieces of a drawing list are the game's display, which of those belong together, and where each
// group goes. Nothing but the list is known here.
#pragma once

#include "runtime/widescreen/tags.h"

enum WidescreenUiPart : u8 {
    WS_UI_SCENE,    // no part of the display
    WS_UI_FRONT,    // in the foremost layer
    WS_UI_BACKING,  // behind such a piece, beside it, or on a panel with one
    WS_UI_ENCLOSED, // slanted, among such pieces
    WS_UI_PAINTED,  // on a painted panel from one edge to the other, or the panel itself: it all is stretched alike
};

struct WidescreenUiItem {
    u32 group_key;
    i32 left, top;           // of the picture, as the command counts
    i32 x, width, y, height; // from there
    i32 anchor_x, anchor_y;  // as the command counts
    i32 side;                // of the picture that its group belongs to: -1 left, 0 middle, 1 right
    u32 group;
    TagKey packet;
    u16 rank; // of its layer in the list
    u8 opcode;
    WidescreenUiPart part;
    bool full_draw_area;
    bool is_slanted;   // or placed by the geometry engine: mostly the scene
    bool is_projected; // by the geometry engine
    bool is_large;     // only a panel can be
    bool is_strip;     // from one edge to the other; of one colour it stays
    bool was_kept;     // the last list had a piece of the display there
};

struct WidescreenUiScreen {
    i32 width = 320, height = 240;
    i32 front = 0;          // rank of the foremost layer
    bool has_menus = false; // many pieces are one, which stays as it is
    bool in_place = false;  // groups stay where their middle is
    bool is_shared = false; // by two players: what lies across the middle is for both
};

struct WidescreenUiGuess {
    u32 count;   // pieces of the display; they come first now, in their order
    u32 painted; // pieces after them that are WS_UI_PAINTED
    bool is_dense;
};
WidescreenUiGuess ws_ui_guess(WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen);

// Pieces of one colour can be panels.
inline bool ws_ui_is_plain(u8 opcode) { return (opcode & ~3) == 0x28 || (opcode & ~3) == 0x38 || (opcode & ~3) == 0x60; }
// Gives each item its group and, from the picture's left edge, the place it stays attached to.
void ws_ui_group_assign(WidescreenUiItem* items, u32 count, i32 display_width, bool is_dense, bool in_place);
i32 ws_ui_anchor_for_bounds(i32 x, i32 width, i32 display_width);
i32 ws_ui_side(i32 x, i32 width, i32 display_width); // -1, 0, 1 by thirds of the screen
