// Runs the software renderer on the render thread, so that emulation only waits when it needs pixels.
#pragma once

#include "runtime/render/backend.h"

// Starts the thread, and returns the operations to draw with. On a computer with a single core, that is SW_BACKEND itself.
const GpuBackend* soft_thread_start();
void soft_thread_stop();
void soft_thread_finish(); // waits until everything recorded has been drawn
