// The software renderer on the render thread, so that nobody waits for pixels that nobody asks for.
#pragma once

#include "runtime/render/backend.h"

const GpuBackend* soft_thread_start(); // the table to draw with: SW_BACKEND itself on a single core
void soft_thread_stop();
void soft_thread_finish(); // everything asked for so far is drawn
