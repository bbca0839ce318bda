// Keeps a loop at a fixed period. It catches up after short delays; after a long one the schedule restarts.
#pragma once

#include "common/types.h"

// Waits until *deadline, and then advances it by one period. The deadline is a time of the monotonic clock in nanoseconds; it
// must be 0 before the first frame. Returns how long the function waited, in nanoseconds.
u64 frame_pacer_wait(u64* deadline, double period_ms);

// The decision that frame_pacer_wait() makes: whether to wait, and when the next frame is due.
struct PacerStep {
    bool wait;
    u64 next_deadline;
};
PacerStep frame_pacer_step(u64 deadline, u64 now, u64 period);

// Returns how many whole milliseconds to sleep, less one because timers may be late. All times are in ticks of the same clock,
// which has `frequency` ticks per second.
u32 frame_pacing_sleep_ms(u64 now, u64 deadline, u64 frequency, u64 period);
