// Strings that the host passes to the game. The game may keep their addresses, so the strings never move. They are stored at
// the expansion port, after the mods' memory, where the game can only read.
#pragma once

#include "common/types.h"

#include <span>

// Stores the text and returns its guest address, or 0 if there is no room left. Equal texts share one address.
u32 text_memory_put(std::span<const u8> text);
void text_memory_clear();

// --- Savestate section ---
enum : u32 { TEXT_MEMORY_BYTES = 0x700000 };
u32 text_memory_snapshot_bytes();
void text_memory_snapshot_write(u8* out);
bool text_memory_snapshot_validate(const u8* data, u32 size);
void text_memory_snapshot_read(const u8* data, u32 size);
