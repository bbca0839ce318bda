// The widescreen engine: pieces of the game's display, found in a drawing list before it is sent.
#pragma once

#include "runtime/widescreen/ui_guess.h"

#include <vector>

struct WidescreenUiGroups {
    bool squash, in_place; // in a squeezed picture
    bool corners;          // in one with more columns
    bool is_dense;
    u16 hud_rank; // 0xFFFF: none
    u64 hits;     // packets that were found
};
extern WidescreenUiGroups g_ws_ui;

const WidescreenUiItem* ws_auto_ui_item(); // of the packet that is drawn; null: none
void ws_forget_ui_groups();
void ws_note_ui_groups(std::vector<u8>& moment);
void ws_return_to_ui_groups(const std::vector<u8>& moment);

// --- What the geometry engine projected (projected.cpp): no part of the display ---
bool ws_is_projected(const u32* corners, int count); // all of them, for the list that is about to be sent
bool ws_polygon_is_projected();                      // the one that is drawn
void ws_projected_are_sent();                        // what comes from now on is for the next one
void ws_forget_projected();
void ws_note_projected_places(std::vector<u8>& moment);
void ws_return_to_projected_places(const std::vector<u8>& moment);
