// Recognizes functions that only load constants and then jump. Programs have one for each kernel call, and use few of them. So
// these functions become data for the runtime instead of code.
#pragma once

#include "translator/parts.h"

// Returns such a function in C, or "" if the function does more than that.
std::string write_stub(const Parts& all, u32 entry, const std::string& name);
