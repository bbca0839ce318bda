// Stores that are dropped because known software relies on the console ignoring them.
#pragma once

#include "common/types.h"

// For a word store into the kernel's 64 KiB.
bool compat_guard_drops_store(u32 index, u32 value);
