// Finds the pieces of the HUD in a drawing list, groups those that belong together, and decides where each group goes.
#pragma once

#include "runtime/widescreen/tags.h"

enum WidescreenUiPart : u8 {
    WS_UI_SCENE,    // not part of the HUD
    WS_UI_FRONT,    // in the foremost layer
    WS_UI_BACKING,  // behind a piece of the front layer, beside it, or on the same panel
    WS_UI_ENCLOSED, // a needle, a dot or the like among pieces of the HUD
    // A painted panel that reaches from edge to edge, or something on it. The whole panel is stretched evenly.
    WS_UI_PAINTED,
};

struct WidescreenUiItem {
    u32 group_key;
    i32 left, top;           // upper left corner of the picture, in the command's coordinates
    i32 x, width, y, height; // position relative to that corner, and size
    i32 anchor_x, anchor_y;  // point toward which the group is squeezed, in the command's coordinates
    i32 side;                // side of the picture that the group belongs to: -1 left, 0 middle, 1 right
    u32 group;
    TagKey packet;
    u16 rank; // number of its layer in the list, counted from the back
    u8 opcode;
    WidescreenUiPart part;
    bool full_draw_area;
    bool is_slanted;   // not upright, or projected; mostly part of the scene
    bool is_projected; // the geometry engine has computed its corners
    bool is_large;     // too large for anything but a panel
    bool is_strip;     // reaches from edge to edge, so it isn't moved
    bool was_kept;     // the HUD had a piece at this position in the last list
};

struct WidescreenUiScreen {
    i32 width = 320, height = 240;
    i32 front = 0;          // number of the foremost layer
    bool has_menus = false; // if set, a large number of pieces is a menu, which stays in the middle
    bool in_place = false;  // if set, each group is squeezed toward its own middle
    bool is_shared = false; // if set, two players share the screen, and a group that crosses the middle is for both
};

struct WidescreenUiGuess {
    u32 count;   // number of pieces of the HUD, which are now first in the array, in their old order
    u32 painted; // number of WS_UI_PAINTED pieces, which come next
    bool is_dense;
};
WidescreenUiGuess ws_ui_guess(WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen);

// Returns whether the command draws a shape without a texture. Only those can be panels.
inline bool ws_ui_is_plain(u8 opcode) { return (opcode & ~3) == 0x28 || (opcode & ~3) == 0x38 || (opcode & ~3) == 0x60; }
// Sets the group and anchor_x of each item. Here, anchor_x is relative to the left edge of the picture.
void ws_ui_group_assign(WidescreenUiItem* items, u32 count, i32 display_width, bool is_dense, bool in_place);
i32 ws_ui_anchor_for_bounds(i32 x, i32 width, i32 display_width);
// Returns -1, 0 or 1 if the middle of the piece is in the left, middle or right third of the screen.
i32 ws_ui_side(i32 x, i32 width, i32 display_width);
