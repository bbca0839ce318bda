// Where mods have changed the game's program in memory, and what it has there itself. A savestate takes that along: whoever
// loads it without these mods, or with other settings of theirs, gets the game's own bytes back.
#pragma once

#include "common/types.h"

#include <span>

void changed_program_note(u32 address, std::span<const u8> own, std::span<const u8> changed); // as many of both
void changed_program_forget();
// Puts the game's own bytes back, except where the game has written since. Nothing is noted any more then.
void changed_program_undo();

// --- Savestate section ---
enum : u32 { CHANGED_PROGRAM_BYTES = 16 << 20 };
u32 changed_program_snapshot_bytes();
void changed_program_snapshot_write(u8* out);
bool changed_program_snapshot_validate(const u8* data, u32 size);
void changed_program_snapshot_read(const u8* data, u32 size);
