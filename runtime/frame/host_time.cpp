#include "runtime/frame/host_time.h"

#include "platform/clock.h"

#include <algorithm>

u64 psx_host_mono_ms() { return monotonic_ns() / 1000000; }

void psx_host_sleep_ms(u32 ms) {
    constexpr u32 LONGEST_MS = 1000000;
    if (ms) sleep_ns(u64{std::min(ms, LONGEST_MS)} * 1000000);
}
