// Finds the pieces of the game's HUD in a drawing list before the list is sent, so that they can be moved as groups.
#pragma once

#include "runtime/widescreen/ui_guess.h"

#include <vector>

struct WidescreenUiGroups {
    bool squash, in_place; // settings for WS_RATIO
    bool corners;          // setting for WS_NATIVE_WIDE
    bool is_dense;
    u16 hud_rank; // layer of the HUD in the drawing list; 0xFFFF if there is none
    u64 hits;     // how often a packet was recognized as part of the HUD
};
extern WidescreenUiGroups g_ws_ui;

// Returns the piece of the HUD that the packet being drawn belongs to, or null if it isn't part of the HUD.
const WidescreenUiItem* ws_auto_ui_item();
void ws_forget_ui_groups();
void ws_note_ui_groups(std::vector<u8>& moment);
void ws_return_to_ui_groups(const std::vector<u8>& moment);

// --- Shapes that the geometry engine projected (projected.cpp) aren't part of the HUD ---
// Returns whether the geometry engine has projected all of these corners.
bool ws_is_projected(const u32* corners, int count);
// Returns whether the geometry engine has projected the polygon that is being drawn.
bool ws_polygon_is_projected();
// Call this when a drawing list is sent. Positions that are projected later belong to the next list.
void ws_projected_are_sent();
void ws_forget_projected();
void ws_note_projected_places(std::vector<u8>& moment);
void ws_return_to_projected_places(const std::vector<u8>& moment);
