// What resolution.cpp (the settings) and dynres.cpp (the load) share.
#pragma once

#include "runtime/resolution/resolution.h"

// Starts to follow the load, between the scale for `min_lines` and the renderer's highest.
void dynres_setup(int min_lines, int reference_lines);
void dynres_stop();
