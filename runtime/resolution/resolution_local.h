// Declarations shared by resolution.cpp, which has the settings, and frame_load.cpp, which measures the load.
#pragma once

#include "runtime/resolution/resolution.h"

// Starts dynamic resolution. The scale stays between the one for `min_lines` and the renderer's highest.
void dynres_setup(int min_lines, int reference_lines);
void dynres_stop();
