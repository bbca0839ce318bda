// Stores that are dropped because known software relies on the console ignoring them.
#pragma once

#include "common/types.h"

// The bus must see such stores from the game's start on.
void compat_guards_watch(bool on);
// Whether to drop a word store into the kernel's 64 KiB.
bool compat_guard_drops_store(u32 index, u32 value);
