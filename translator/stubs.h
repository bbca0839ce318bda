// Functions that only load constants and then jump. Programs have one for each kernel call, mostly unused, so they become rows
// for the runtime instead of code.
#pragma once

#include "translator/parts.h"

// Returns the function in C, or "" if it does more than that.
std::string write_stub(const Parts& all, u32 entry, const std::string& name);
