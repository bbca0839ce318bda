// Clocks of the host. Guest time never depends on them.
#pragma once

#include "common/types.h"

u64 monotonic_ns(); // nanoseconds since a fixed moment; never jumps
void sleep_until_ns(u64 monotonic_moment);
void sleep_ns(u64 duration);
// Waits until the given moment, to the microsecond. Threads wake up late, so this sleeps less and busy-waits at the end.
void wait_until_ns(u64 monotonic_moment);

u64 psx_host_mono_ms();
void psx_host_sleep_ms(u32 ms); // sleeps for at most 1,000 seconds

i64 wall_clock_seconds(); // seconds since 1970, in UTC

// Writes a time such as "2031-05-09T17:03:00Z", with the closing NUL. Safe in signal handlers, as are the clocks.
void utc_stamp(i64 seconds_since_1970, char (&out)[24]);
