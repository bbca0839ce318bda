// Shared by the widescreen engine's files: the shapes of drawing commands, and where they are drawn on the wide surface.
#pragma once

#include "runtime/widescreen/widescreen_local.h"

// --- shapes.cpp ---
struct WidescreenShape {
    i32 x, y, width, height;
    bool is_upright;
    int corners; // 0 for a rectangle
    u32 places[4];
};
// Returns the shape of a drawing command. For a polyline, this is only its first segment.
WidescreenShape ws_shape_of(const u32* words);
bool ws_is_polyline(const u32* words);
void ws_add_polyline(WidescreenShape& shape, const u32* words, int length);
// Returns the length of the first command in words, or 0 if it is a polyline whose end isn't among the `count` words.
int ws_command_length(const u32* words, u32 count);

// --- surface.cpp ---
// Returns whether the packet being drawn is in the address range that gpu_ws_set_nw_left_hud_packet_range() has set.
bool ws_is_left_hud();
// Returns whether the middle of the wide surface may differ from the picture in VRAM.
bool ws_nw_has_own_middle();
// Returns by how many columns a piece of the HUD moves to the right on the wide surface. Its place in VRAM stays the same.
i32 ws_nw_hud_shift(i32 x, i32 width);
i32 ws_nw_hud_shift_vertices(const i32 x[], int count);
void ws_nw_backdrop_stretch_quad(const i32 x[4], const i32 y[4]);
// Widens an untextured shape that reaches from edge to edge of the screen, so that it also covers the margins.
void ws_nw_fill_margins(i32 x[], const i32 y[], int corners);
// Returns whether a shape reaches from edge to edge of the screen. If so, and the game is shaking the screen, also widens the
// shape by the distance that the screen has moved.
bool ws_covers_screen(i32* left, i32* right);
bool ws_nw_radial_mask_transform(i32 x[4], i32 y[4]);
bool ws_screen_mask_widens();

// --- ui_places.cpp ---
bool ws_auto_ui_transform_rect(i32* x, i32* y, i32* w, i32* h);
void ws_auto_ui_transform_line(i32 x[2], i32 y[2]);
void ws_auto_ui_transform_part(i32 x[3], i32 y[3]);
void ws_auto_ui_transform_quad(i32 x[4], i32 y[4]);
// Moves and squeezes a sprite. Returns its new width, or 0 if the sprite stays as it is.
i32 ws_sprt_fixed_transform(i32* x, i32* y, i32 w, i32* h);
void ws_screen_transform_quad(i32 x[4]);
// Like ws_squeeze(), but also sets g_ws_squeeze, from which renderers with a higher resolution compute the exact position.
i32 ws_squeeze_piece(i32 x, i32 anchor);
// Squeezes both edges, so that tiles have no gaps between them.
void ws_squeeze_piece(i32* x, i32* w, i32 anchor);
// Returns whether the corners form an upright rectangle or, with three corners, half of one.
bool ws_is_upright(const i32 x[], const i32 y[], int corners);
extern u64 g_ws_ui_transforms;
extern int g_ws_ui_copy; // index of the player whose copy of the HUD is being drawn; -1 if all players share one

// --- backdrops.cpp ---
void ws_note_phase();
// Returns whether ws_note_projected() has to record positions, because the scene can't be told from the backdrop without them.
bool ws_needs_projected_places();
void ws_note_backdrop_columns(i32 x, i32 y, i32 w, i32 h);
void ws_bdx_evaluate();
