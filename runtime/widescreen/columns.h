// Scrolling backgrounds in the widescreen engine. Some games keep a background as a ring of columns, each 16 pixels wide, and
// fill the ring as the camera moves.
//
// These functions are called where the game computes which columns it needs. Unless noted otherwise, each returns the value
// that replaces its first argument.
#pragma once

#include "common/types.h"

u32 psx_ws_bg2d_startx(u32 x);
u32 psx_ws_bg2d_stream_left(u32 x);
u32 psx_ws_bg2d_stream_right(u32 x);
u32 psx_ws_bg2d_startcol(u32 column, u32 mask);
u32 psx_ws_bg2d_cols(i32 count);
int psx_ws_bg2d_undercap(i32 count, i32 cap); // returns 1 if there is room for more packets

// --- The same with a ring of 64 columns and room for 1000 packets, for one title. The host fills the columns itself ---
u32 psx_ws_qorv_bg_startx(u32 x);
u32 psx_ws_qorv_bg_stream_left(u32 x);
u32 psx_ws_qorv_bg_stream_right(u32 x);
u32 psx_ws_qorv_bg_startcol(u32 column);
u32 psx_ws_qorv_bg_cols(i32 count);
int psx_ws_qorv_bg_undercap(i32 count);
u32 psx_ws_qorv_bg_bufbase(u32 address);
void psx_ws_qorv_bg_stage_init();
void psx_ws_qorv_bg_refill_all();

int gpu_ws_qorv_set_freshfix(int on);
int gpu_ws_qorv_freshfix_get();
int gpu_ws_qorv_refill_cols(); // number of columns that the last pass filled from the game's map, or left unchanged
// Compares the columns with the game's map. Returns the number of cells, and sets `wrong` to the number of those that differ.
int gpu_ws_qorv_validate(i32* wrong);

// Addresses of the instructions that compute these values, from the title's description. An address is 0 if there is no such
// instruction. `cap` compares the number of packets with the game's own limit: slti or slt. `init_function` is the function
// that begins a stage.
struct Bg2dSites {
    u32 count, startcol, startx, stream_left, stream_right, cap, init_function;
};
void gpu_ws_bg2d_set_sites(const Bg2dSites& sites);
extern Bg2dSites g_ws_bg2d_sites;
void ws_each_column_site(void (*visit)(u32 address));
// Sets `answer` to what the site's register gets instead. `value` is the instruction's result or, at the site `cap`, the number
// that it compares with `cap`. Returns false if there is no such site.
bool ws_column_answer(u32 pc, u32 value, i32 cap, u32* answer);
