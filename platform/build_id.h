// The build ID that the linker gave the program.
#pragma once

#include "common/types.h"

#include <span>

std::span<const u8> program_build_id(); // empty if the program was linked without one
