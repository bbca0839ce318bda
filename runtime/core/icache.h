// The timing of the processor's 4 KiB instruction cache. The instructions themselves are always read from memory.
#pragma once

#include "runtime/include/guest_cycles.h"

// Empties the cache, as at power-on. PSX_ICACHE=0 turns the model off.
void psx_icache_reset();

// Handles a store while the cache is isolated, which is how the guest clears it. `cache_control` is the register at 0xFFFE0130.
void psx_icache_isc_store(u32 cache_control, u32 address, u32 value);
bool psx_icache_is_modeled(); // false with PSX_ICACHE=0
// Fills a line of the cache, from the word at pc on. Returns the cycles that this takes, or 0 without the model.
u32 psx_icache_fill(u32 pc);

// Savestates contain the address of each word in the cache, plus 2 if the word isn't valid.
enum : u32 { ICACHE_SNAPSHOT_BYTES = 4096 };
void psx_icache_snapshot_write(u8* out);
void psx_icache_snapshot_read(const u8* data);
