// Guest-visible memory for mods: scratch data, and GPU packets that DMA can reach.
#pragma once

#include "common/types.h"

// Allocates zeroed memory and returns its guest address, 0 when it doesn't fit. Align is a power of two up to 4096.
u32 psx_mod_memory_alloc(u32 size, u32 align);
u32 psx_mod_gpu_dma_memory_alloc(u32 size, u32 align);

// Savestate section. It is accepted only if as much is allocated in the arenas as when it was written.
u32 psx_mod_memory_snapshot_bytes();
u32 psx_mod_memory_layout_cookie();
void psx_mod_memory_snapshot_write(u8* out);
bool psx_mod_memory_snapshot_validate(const u8* data, u32 size);
bool psx_mod_memory_snapshot_read(const u8* data, u32 size);

// --- During a render pass ---
// Saves the pages that contain these bytes before they change. False: out of memory, or the bytes aren't in an arena.
bool render_pass_mod_arenas_journal(u32 physical, u32 size);
void render_pass_mod_arenas_rollback(); // puts all of them back
extern u64 g_render_pass_mod_pages;     // kept so far
