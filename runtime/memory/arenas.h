// Guest memory for mods: one arena for scratch data, and one for GPU packets, which DMA can reach.
#pragma once

#include "common/types.h"

// Allocates zeroed memory and returns its guest address, or 0 if there isn't enough room. `align` has to be a
// power of two, up to 4096.
u32 psx_mod_memory_alloc(u32 size, u32 align);
u32 psx_mod_gpu_dma_memory_alloc(u32 size, u32 align);

// The arenas' section in savestates. A section is only accepted if the same amount of memory is
// allocated as when it was written.
u32 psx_mod_memory_snapshot_bytes();
u32 psx_mod_memory_layout_cookie();
void psx_mod_memory_snapshot_write(u8* out);
bool psx_mod_memory_snapshot_validate(const u8* data, u32 size);
bool psx_mod_memory_snapshot_read(const u8* data, u32 size);

// --- During a render pass ---
// Saves the pages that contain these bytes. Call before the bytes change. Returns false if the host is out of memory, or if the
// bytes aren't in an arena.
bool render_pass_mod_arenas_journal(u32 physical, u32 size);
void render_pass_mod_arenas_rollback(); // restores all saved pages
extern u64 g_render_pass_mod_pages;     // number of pages saved so far
