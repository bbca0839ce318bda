// Measures what a generated picture costs the processor and the graphics card. The card's results arrive some pictures later.
// Called on the thread with the context.
#pragma once

#include "common/types.h"

struct PictureCost {
    u64 cpu_ns, gpu_ns;
    u64 ns() const { return cpu_ns > gpu_ns ? cpu_ns : gpu_ns; }
};

void picture_timer_begin();
void picture_timer_card_done(); // after the last command; what follows is only waiting for the display
void picture_timer_end(bool drawn);
bool picture_timer_take(PictureCost* out); // the oldest one that is known; false: none
void picture_timer_free();                 // before the context is destroyed
