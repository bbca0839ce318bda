// Declarations that the files of the memory map share.
#pragma once

#include "runtime/memory/memory.h"

extern u8 ram[RAM_BYTES_MAX];
extern u8 bios_rom[BIOS_ROM_BYTES];

// Access the device registers from 0x1F801000 to 0x1F803FFF (io.cpp).
u32 io_read(u32 p, u32 size);
int io_read_quietly(u32 p, u32 size, u32* value);
void io_write(u32 p, u32 size, u32 value);

// Return the host's pointer to a place in one of the arenas in which mods allocate guest memory (arenas.cpp). Return null
// unless the whole access is in the used part of the arena.
u8* gpu_dma_arena_at(u32 p, u32 size);
u8* mod_arena_at(u32 p, u32 size);
// Returns the host's pointer to a place in the read-only strings that the host passes to the game, or null (text_memory.cpp).
const u8* text_memory_at(u32 p, u32 size);
