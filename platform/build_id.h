// What the linker has named this build of the program.
#pragma once

#include "common/types.h"

#include <span>

std::span<const u8> program_build_id(); // empty when it was told not to
