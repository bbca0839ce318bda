#include "runtime/frame/frame_pacer.h"

#include "platform/clock.h"

#include <algorithm>

constexpr u64 NS_PER_SECOND = 1000000000;

PacerStep frame_pacer_step(u64 deadline, u64 now, u64 period) {
    constexpr u64 PERIODS_TO_CATCH_UP = 12;
    if (deadline == 0 || now >= deadline + PERIODS_TO_CATCH_UP * period) return {false, now + period};
    return {now < deadline, deadline + period};
}

u32 frame_pacing_sleep_ms(u64 now, u64 deadline, u64 frequency, u64 period) {
    if (now >= deadline || frequency == 0) return 0;
    const u64 ms = std::min(period, deadline - now) * 1000 / frequency;
    return ms > 1 ? u32(ms - 1) : 0;
}

u64 frame_pacer_wait(u64* deadline, double period_ms) {
    const u64 period = u64(period_ms * (NS_PER_SECOND / 1000));
    const u64 start = monotonic_ns(), due = *deadline;
    const PacerStep step = frame_pacer_step(due, start, period);
    *deadline = step.next_deadline;
    if (!step.wait) return 0;

    u64 now = start;
    while (const u32 ms = frame_pacing_sleep_ms(now, due, NS_PER_SECOND, period)) {
        psx_host_sleep_ms(ms);
        now = monotonic_ns();
    }
    wait_until_ns(due);
    return monotonic_ns() - start;
}
