/* Constants of the console's hardware. Valid C. */
#ifndef RUNTIME_CONSOLE_H
#define RUNTIME_CONSOLE_H

#include "common/types.h"

/* Removes the segment from an address. The processor sees the same memory in several segments. */
static inline u32 physical_address(u32 address) { return address & 0x1FFFFFFF; }

/* Physical start addresses and sizes of memory. The console has a quarter of this RAM; mods may ask for all of it. */
static const u32 RAM_BYTES_MAX = 0x800000;
static const u32 SCRATCHPAD = 0x1F800000, SCRATCHPAD_BYTES = 0x400;
static const u32 DEVICE_REGISTERS = 0x1F801000;
static const u32 BIOS_ROM = 0x1FC00000, BIOS_ROM_BYTES = 0x80000;

/* Size of a disc sector in bytes: the whole sector, and the part of it that holds file data. */
static const u32 RAW_SECTOR_SIZE = 2352, USER_DATA_SIZE = 2048;

/* The processor's clock, from which all others are derived, and the sound chip's sample rate. */
static const int CYCLES_PER_SECOND = 33868800, SOUND_RATE = 44100;

/* Video memory, in pixels of 16 bits. */
static const int VRAM_W = 1024, VRAM_H = 512, VRAM_PIXELS = 1024 * 512;

#endif
