// The widescreen engine: backgrounds that a game keeps as a ring of columns 16 pixels wide, and fills as its camera moves.
// These stand where it computes which columns it needs; each answers what to use in place of its first argument.
#pragma once

#include "common/types.h"

u32 psx_ws_bg2d_startx(u32 x);
u32 psx_ws_bg2d_stream_left(u32 x);
u32 psx_ws_bg2d_stream_right(u32 x);
u32 psx_ws_bg2d_startcol(u32 column, u32 mask);
u32 psx_ws_bg2d_cols(i32 count);
int psx_ws_bg2d_undercap(i32 count, i32 cap); // there is room for more packets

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
int gpu_ws_qorv_refill_cols();        // in the last pass
int gpu_ws_qorv_validate(i32* wrong); // cells that were compared with the game's map

// Where the title computes them, as its description says; 0: nowhere. What the instruction would leave in its register is what
// the functions above get; at `cap` it is what the instruction compares. The last one is where a stage's function begins.
struct Bg2dSites {
    u32 count, startcol, startx, stream_left, stream_right, bufbase, cap, init_function;
};
void gpu_ws_bg2d_set_sites(const Bg2dSites& sites);
extern Bg2dSites g_ws_bg2d_sites;
void ws_each_column_site(void (*tell)(u32 address));
bool ws_column_answer(u32 pc, u32 value, u32* answer); // false: no such site
