// The widescreen engine: finds the HUD's pieces in a drawing list, groups those that belong together, and decides where each
// group goes. It uses nothing but the list.
#pragma once

#include "runtime/widescreen/tags.h"

enum WidescreenUiPart : u8 {
    WS_UI_SCENE,    // not part of the HUD
    WS_UI_FRONT,    // in the foremost layer
    WS_UI_BACKING,  // behind such a piece, beside it, or on a panel with one
    WS_UI_ENCLOSED, // slanted, among such pieces
    WS_UI_PAINTED,  // a painted panel from edge to edge, or something on it: all of it is stretched alike
};

struct WidescreenUiItem {
    u32 group_key;
    i32 left, top;           // the picture's upper left corner, in the command's coordinates
    i32 x, width, y, height; // relative to that corner
    i32 anchor_x, anchor_y;  // in the command's coordinates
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
    bool is_strip;     // reaches from edge to edge, so it isn't moved
    bool was_kept;     // the last list had a piece of the HUD there
};

struct WidescreenUiScreen {
    i32 width = 320, height = 240;
    i32 front = 0;          // rank of the foremost layer
    bool has_menus = false; // many pieces together are a menu, which stays in the middle
    bool in_place = false;  // each group is squeezed around its own middle
    bool is_shared = false; // by two players: a group across the middle is for both
};

struct WidescreenUiGuess {
    u32 count;   // pieces of the HUD; they come first now, in their old order
    u32 painted; // pieces after them that are WS_UI_PAINTED
    bool is_dense;
};
WidescreenUiGuess ws_ui_guess(WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen);

// Only pieces without a texture can be panels.
inline bool ws_ui_is_plain(u8 opcode) { return (opcode & ~3) == 0x28 || (opcode & ~3) == 0x38 || (opcode & ~3) == 0x60; }
// Sets each item's group, and its anchor_x, here counted from the picture's left edge.
void ws_ui_group_assign(WidescreenUiItem* items, u32 count, i32 display_width, bool is_dense, bool in_place);
i32 ws_ui_anchor_for_bounds(i32 x, i32 width, i32 display_width);
i32 ws_ui_side(i32 x, i32 width, i32 display_width); // -1, 0, 1 by thirds of the screen
