// Time from the host. Guest time never comes from here.
#pragma once

#include "common/types.h"

u64 monotonic_ns(); // since some fixed moment; never jumps
void sleep_until_ns(u64 monotonic_moment);
void sleep_ns(u64 duration);
void wait_until_ns(u64 monotonic_moment); // to the microsecond: sleeps end late, so this busy-waits at the end

u64 psx_host_mono_ms();
void psx_host_sleep_ms(u32 ms); // at most 1,000 seconds

i64 wall_clock_seconds(); // since 1970, UTC

// "2031-05-09T17:03:00Z" and the closing NUL. Safe in signal handlers, as are the clocks.
void utc_stamp(i64 seconds_since_1970, char (&out)[24]);
