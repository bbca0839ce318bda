// Stores of known software that need special treatment. Some are dropped, because the software relies on the console ignoring
// them.
#pragma once

#include "common/types.h"

// Call with true when the game starts: from then on, the bus has to see such stores.
void compat_guards_watch(bool on);
// Whether to drop a word store into the kernel's 64 KiB.
bool compat_guard_drops_store(u32 index, u32 value);

// The shell of the BIOS image SCPH-1001 sends its drawing commands to the GPU word by word. Returns the address in memory from
// which it took the word that it has just stored, so that precise positions are found; 0 for all other code.
u32 compat_shell_word_source();
