// What the files of the memory map share.
#pragma once

#include "runtime/memory/memory.h"

extern u8 ram[RAM_BYTES_MAX];
extern u8 bios_rom[BIOS_ROM_BYTES];

// Device registers, 0x1F801000 to 0x1F803FFF (io.cpp).
u32 io_read(u32 p, u32 size);
int io_read_quietly(u32 p, u32 size, u32* value);
void io_write(u32 p, u32 size, u32 value);

// Arenas that mods allocate guest memory from (arenas.cpp). The pointer is null unless the whole access lies in
// the used part.
u8* gpu_dma_arena_at(u32 p, u32 size);
u8* mod_arena_at(u32 p, u32 size);
const u8* text_memory_at(u32 p, u32 size); // the same for strings (text_memory.cpp), which are read-only
