// Holds a loop to a fixed period. Short delays are caught up with; after a long one the beat starts anew.
#pragma once

#include "common/types.h"

// Waits for the deadline (a moment of the monotonic clock in nanoseconds; 0 before the first frame) and moves it on by
// one period. Returns the nanoseconds it waited.
u64 frame_pacer_wait(u64* deadline, double period_ms);

// What it decides by: whether to wait, and for when the frame after this one is due.
struct PacerStep {
    bool wait;
    u64 next_deadline;
};
PacerStep frame_pacer_step(u64 deadline, u64 now, u64 period);

// Whole milliseconds that may be slept; one is left to a timer that rings late. All arguments in ticks of one clock,
// `frequency` of them a second.
u32 frame_pacing_sleep_ms(u64 now, u64 deadline, u64 frequency, u64 period);
