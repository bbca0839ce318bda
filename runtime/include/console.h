/* The console's own numbers, which hold whatever game runs. Valid C. */
#ifndef RUNTIME_CONSOLE_H
#define RUNTIME_CONSOLE_H

#include "common/types.h"

/* The processor sees the same memory in several segments: an address without its segment. */
static inline u32 physical_address(u32 address) { return address & 0x1FFFFFFF; }

/* Where memory begins, by physical addresses, and how long it is. A quarter of the RAM is usual; mods may ask for all. */
static const u32 RAM_BYTES_MAX = 0x800000;
static const u32 SCRATCHPAD = 0x1F800000, SCRATCHPAD_BYTES = 0x400;
static const u32 DEVICE_REGISTERS = 0x1F801000;
static const u32 BIOS_ROM = 0x1FC00000, BIOS_ROM_BYTES = 0x80000;

/* A disc's sectors: all of one, and what files have of it. */
static const u32 RAW_SECTOR_SIZE = 2352, USER_DATA_SIZE = 2048;

/* The processor's clock, from which every other is made, and the sound chip's. */
static const int CYCLES_A_SECOND = 33868800, SOUND_RATE = 44100;

/* Video memory, in pixels of 16 bits. */
static const int VRAM_W = 1024, VRAM_H = 512, VRAM_PIXELS = 1024 * 512;

#endif
