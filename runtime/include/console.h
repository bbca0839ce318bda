/* The console's own numbers, which hold whatever game runs. Valid C. */
#ifndef RUNTIME_CONSOLE_H
#define RUNTIME_CONSOLE_H

#include "common/types.h"

/* The processor sees the same memory in several segments: an address without its segment. */
static inline u32 physical_address(u32 address) { return address & 0x1FFFFFFF; }

/* The processor's clock, from which every other is made, and the sound chip's. */
static const int CYCLES_A_SECOND = 33868800, SOUND_RATE = 44100;

/* Video memory, in pixels of 16 bits. */
static const int VRAM_W = 1024, VRAM_H = 512, VRAM_PIXELS = 1024 * 512;

#endif
