// Which of VRAM's 512 rows were written since the record was last cleared. While tracking is off, all rows count as written, so
// a reader needn't check whether it is on.
#pragma once

#include "common/types.h"

extern bool g_psx_vram_dirty_tracking; // writers test this before they mark

void gpu_vram_dirty_set_tracking(int on);
int gpu_vram_dirty_tracking();

void gpu_vram_dirty_mark_row_impl(u32 row);
void gpu_vram_dirty_mark_rows(i32 first, i32 count);
void gpu_vram_dirty_mark_rect(i32 x, i32 y, i32 w, i32 h);
void gpu_vram_dirty_mark_all();
void gpu_vram_dirty_clear();

int gpu_vram_dirty_any();
u32 gpu_vram_dirty_row_count();
const u64* gpu_vram_dirty_mask();    // eight words; row r is bit r & 63 of word r >> 6. Only valid while tracking is on
int gpu_vram_dirty_verify_enabled(); // PSX_NET_VRAM_DIRTY_VERIFY: check the rows against a full copy
