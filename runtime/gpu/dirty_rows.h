// Keeps track of which of VRAM's 512 rows were written since the record was last cleared. While tracking is off,
// gpu_vram_dirty_any and gpu_vram_dirty_row_count treat all rows as written.
#pragma once

#include "common/types.h"

// True while tracking is on. Code that writes to VRAM checks this before it marks rows.
extern bool g_psx_vram_dirty_tracking;

void gpu_vram_dirty_set_tracking(int on);
int gpu_vram_dirty_tracking();

void gpu_vram_dirty_mark_row_impl(u32 row);
void gpu_vram_dirty_mark_rows(i32 first, i32 count);
void gpu_vram_dirty_mark_rect(i32 x, i32 y, i32 w, i32 h);
void gpu_vram_dirty_mark_all();
void gpu_vram_dirty_clear();

int gpu_vram_dirty_any();
u32 gpu_vram_dirty_row_count();
// Returns eight words with a bit for each row: row r is bit r & 63 of word r >> 6. Only valid while tracking is on.
const u64* gpu_vram_dirty_mask();
// Returns whether the rows should be checked against a full copy of VRAM (PSX_NET_VRAM_DIRTY_VERIFY).
int gpu_vram_dirty_verify_enabled();
