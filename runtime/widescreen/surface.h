// Shared by the widescreen engine's files: the wide surface and what is drawn on it.
#pragma once

#include "runtime/widescreen/widescreen_local.h"

// --- shapes.cpp ---
struct WidescreenShape {
    i32 x, y, width, height;
    bool is_upright;
    int corners; // of a polygon or line; 0: a rectangle
    u32 places[4];
};
WidescreenShape ws_shape_of(const u32* words); // of a polyline, its first part
bool ws_is_polyline(const u32* words);
void ws_add_polyline(WidescreenShape& shape, const u32* words, int length);
int ws_command_length(const u32* words, u32 count); // 0: a polyline whose end isn't among them

// --- surface.cpp ---
bool ws_is_left_hud();                 // the packet is in the range that the title gave
bool ws_nw_has_own_middle();           // the wide surface's middle differs from VRAM
i32 ws_nw_hud_shift(i32 x, i32 width); // columns to the right, on the wide surface only
i32 ws_nw_hud_shift_vertices(const i32 x[], int count);
void ws_nw_backdrop_stretch_quad(const i32 x[4], const i32 y[4]);
void ws_nw_fill_margins(i32 x[], const i32 y[], int corners); // widens untextured shapes that are as wide as the screen
bool ws_covers_screen(i32* left, i32* right);                 // if so, widens the range while a game shakes the screen
bool ws_nw_radial_mask_transform(i32 x[4], i32 y[4]);
bool ws_screen_mask_widens();
bool native_wide_projective_draw();

// --- ui_places.cpp ---
bool ws_auto_ui_transform_rect(i32* x, i32* y, i32* w, i32* h);
void ws_auto_ui_transform_line(i32 x[2], i32 y[2]);
void ws_auto_ui_transform_part(i32 x[3], i32 y[3]);
void ws_auto_ui_transform_quad(i32 x[4], i32 y[4]);
i32 ws_sprt_fixed_transform(i32* x, i32* y, i32 w, i32* h); // the new width; 0: nothing applies
void ws_screen_transform_quad(i32 x[4]);
i32 ws_squeeze_piece(i32 x, i32 anchor); // like ws_squeeze(); also sets g_ws_squeeze, for the exact position
// Squeezes both edges, so that tiles have no gaps between them.
void ws_squeeze_piece(i32* x, i32* w, i32 anchor);
bool ws_is_upright(const i32 x[], const i32 y[], int corners); // a quad with upright sides, or half of one
extern u64 g_ws_ui_transforms;
extern int g_ws_ui_copy; // which player's copy is drawn; -1: one for all players

// --- backdrops.cpp ---
void ws_note_phase();
bool ws_needs_projected_places(); // projected shapes have to be known, to tell the scene from the backdrop
void ws_note_backdrop_columns(i32 x, i32 y, i32 w, i32 h);
void ws_bdx_evaluate();
