// Runs the software renderer on the render thread, so that emulation only waits when it needs pixels.
#pragma once

#include "runtime/render/backend.h"

const GpuBackend* soft_thread_start(); // the table to draw with: SW_BACKEND itself on a single core
void soft_thread_stop();
void soft_thread_finish(); // waits until everything so far is drawn
