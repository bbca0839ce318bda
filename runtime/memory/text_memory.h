// Texts that the host gives the game. It may keep their addresses for as long as it likes, so they stay where they are: behind
// the mods' memory at the expansion port, where the game can only read.
#pragma once

#include "common/types.h"

#include <span>

// The guest address of these bytes, the same one whenever they come again; 0 when there is no room left.
u32 text_memory_put(std::span<const u8> text);
void text_memory_clear();

// --- Savestate section ---
enum : u32 { TEXT_MEMORY_BYTES = 0x700000 };
u32 text_memory_snapshot_bytes();
void text_memory_snapshot_write(u8* out);
bool text_memory_snapshot_validate(const u8* data, u32 size);
void text_memory_snapshot_read(const u8* data, u32 size);
