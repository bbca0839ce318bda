// Functions that only load constants and jump on. Programs have one for each call of the kernel, mostly unused: they are
// rows for the runtime instead of code.
#pragma once

#include "translator/parts.h"

// The function in C, or nothing when it does more.
std::string write_stub(const Parts& all, u32 entry, const std::string& name);
