// Remembers where mods and translations have changed the game's program in memory, and the game's own bytes at these places.
// Savestates include this record. If a savestate is loaded without these mods, in another language or with other settings, the
// game's own bytes are restored.
#pragma once

#include "common/types.h"

#include <span>

// Records that a mod or a translation has replaced the game's bytes `own` with `changed`. Both must have the same length.
void changed_program_note(u32 address, std::span<const u8> own, std::span<const u8> changed);
// Returns whether exactly this change is in the record.
bool changed_program_has(u32 address, std::span<const u8> own, std::span<const u8> changed);
void changed_program_forget();
// Removes the changes that begin at one of these addresses from the record.
void changed_program_forget_at(std::span<const u32> addresses);
// Restores the game's own bytes and clears the record. Places where the game has written since are left alone.
void changed_program_undo();

// --- Savestate section ---
enum : u32 { CHANGED_PROGRAM_BYTES = 16 << 20 };
u32 changed_program_snapshot_bytes();
void changed_program_snapshot_write(u8* out);
bool changed_program_snapshot_validate(const u8* data, u32 size);
void changed_program_snapshot_read(const u8* data, u32 size);
