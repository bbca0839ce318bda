// Strings that the host gives the game. The game may keep their addresses, so they never move. They are placed after the mods'
// memory at the expansion port, where the game can only read.
#pragma once

#include "common/types.h"

#include <span>

// Returns the guest address of these bytes, which is the same for equal bytes; 0 when there is no room left.
u32 text_memory_put(std::span<const u8> text);
void text_memory_clear();

// --- Savestate section ---
enum : u32 { TEXT_MEMORY_BYTES = 0x700000 };
u32 text_memory_snapshot_bytes();
void text_memory_snapshot_write(u8* out);
bool text_memory_snapshot_validate(const u8* data, u32 size);
void text_memory_snapshot_read(const u8* data, u32 size);
