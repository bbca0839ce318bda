// Keeps a loop at a fixed period. It catches up after short delays; after a long one the schedule restarts.
#pragma once

#include "common/types.h"

// Waits for the deadline (a moment of the monotonic clock in nanoseconds; 0 before the first frame) and moves it on by
// one period. Returns the nanoseconds it waited.
u64 frame_pacer_wait(u64* deadline, double period_ms);

// The decision behind it: whether to wait, and when the next frame is due.
struct PacerStep {
    bool wait;
    u64 next_deadline;
};
PacerStep frame_pacer_step(u64 deadline, u64 now, u64 period);

// Returns how many whole milliseconds to sleep, less one because timers may be late. All times are in ticks of one clock,
// `frequency` per second.
u32 frame_pacing_sleep_ms(u64 now, u64 deadline, u64 frequency, u64 period);
