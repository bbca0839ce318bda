// Measures how much time of the processor and the graphics card a generated picture takes. The card's results arrive some
// pictures later. Call these functions on the thread that has the OpenGL context.
#pragma once

#include "common/types.h"

struct PictureCost {
    u64 cpu_ns, gpu_ns;
    u64 ns() const { return cpu_ns > gpu_ns ? cpu_ns : gpu_ns; }
};

void picture_timer_begin();
// Call after the last drawing command. The rest of the picture's time is only spent waiting for the display.
void picture_timer_card_done();
void picture_timer_end(bool drawn);
// Gets the oldest result that hasn't been taken yet. Returns false if there is none.
bool picture_timer_take(PictureCost* out);
// Call before the OpenGL context is destroyed.
void picture_timer_free();
