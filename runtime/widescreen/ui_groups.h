// The widescreen engine: pieces of the game's display, found in a drawing list before it is sent.
#pragma once

#include "runtime/widescreen/tags.h"

#include <vector>

struct WidescreenUiItem {
    u32 group_key;
    i32 x, width, y, height; // x from the picture's left edge
    i32 anchor_x, anchor_y;  // in the picture chip's coordinates
    i32 side;                // of the picture that its group belongs to: -1 left, 0 middle, 1 right
    u32 group;
    TagKey packet;
    u16 rank; // of its layer in the list
    u8 opcode;
    bool full_draw_area, is_centered, is_slanted;
};
struct WidescreenUiGroups {
    bool squash, in_place; // in a squeezed picture
    bool corners;          // in one with more columns
    bool is_dense;
    u16 hud_rank; // 0xFFFF: none
    u64 hits;     // packets that were found
};
extern WidescreenUiGroups g_ws_ui;

const WidescreenUiItem* ws_auto_ui_item(); // of the packet that is drawn; null: none
// Gives each item its group and, from the picture's left edge, the place it stays attached to.
void ws_ui_group_assign(WidescreenUiItem* items, u32 count, i32 display_width, bool is_dense, bool in_place);
i32 ws_ui_anchor_for_bounds(i32 x, i32 width, i32 display_width);
i32 ws_ui_side(i32 x, i32 width, i32 display_width); // -1, 0, 1 by thirds of the screen
void ws_forget_ui_groups();
void ws_note_ui_groups(std::vector<u8>& moment);
void ws_return_to_ui_groups(const std::vector<u8>& moment);
