// Between resolution.cpp, which knows what is wanted, and dynres.cpp, which follows the load.
#pragma once

#include "runtime/resolution/resolution.h"

// Begins to follow the load, between the scale for `min_lines` and the renderer's best.
void dynres_setup(int min_lines, int reference_lines);
void dynres_stop();
