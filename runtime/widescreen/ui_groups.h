// The widescreen engine: pieces of the game's HUD, found in a drawing list before it is sent.
#pragma once

#include "runtime/widescreen/ui_guess.h"

#include <vector>

struct WidescreenUiGroups {
    bool squash, in_place; // settings for WS_RATIO
    bool corners;          // setting for WS_NATIVE_WIDE
    bool is_dense;
    u16 hud_rank; // 0xFFFF: none
    u64 hits;     // packets that were found
};
extern WidescreenUiGroups g_ws_ui;

const WidescreenUiItem* ws_auto_ui_item(); // of the packet being drawn; null: none
void ws_forget_ui_groups();
void ws_note_ui_groups(std::vector<u8>& moment);
void ws_return_to_ui_groups(const std::vector<u8>& moment);

// --- Shapes that the geometry engine projected (projected.cpp) aren't part of the HUD ---
bool ws_is_projected(const u32* corners, int count); // true if all corners were projected
bool ws_polygon_is_projected();                      // the one being drawn
void ws_projected_are_sent();                        // call when a list is sent: later positions are for the next one
void ws_forget_projected();
void ws_note_projected_places(std::vector<u8>& moment);
void ws_return_to_projected_places(const std::vector<u8>& moment);
