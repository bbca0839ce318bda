// Special treatment for certain stores of known software. Some of these stores are dropped, because the software relies on
// the console ignoring them.
#pragma once

#include "common/types.h"

// Call with true when the game starts. From then on, the bus reports stores that may need special treatment.
void compat_guards_watch(bool on);
// Returns whether a word store into the kernel's 64 KiB has to be dropped.
bool compat_guard_drops_store(u32 index, u32 value);

// Returns the address from which the BIOS's shell has read the word that it has just stored, or 0 for all other code.
// The shell of the image SCPH-1001 sends its drawing commands to the GPU word by word, and the precise positions belong
// to the address in memory.
u32 compat_shell_word_source();
