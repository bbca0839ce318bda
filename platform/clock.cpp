#include "platform/clock.h"
#include <algorithm>
#include <cerrno>
#include <ctime>

static constexpr u64 ns_per_second = 1000000000;

static timespec moment(u64 ns) { return {static_cast<time_t>(ns / ns_per_second), static_cast<long>(ns % ns_per_second)}; }

u64 monotonic_ns() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * ns_per_second + now.tv_nsec;
}

void sleep_until_ns(u64 monotonic_moment) {
    const timespec until = moment(monotonic_moment);
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR) {
    }
}

void sleep_ns(u64 duration) { sleep_until_ns(monotonic_ns() + duration); }

void wait_until_ns(u64 monotonic_moment) {
    constexpr u64 too_short_to_sleep = 300000, wakes_late = 200000;
    if (monotonic_ns() + too_short_to_sleep < monotonic_moment) sleep_until_ns(monotonic_moment - wakes_late);
    while (monotonic_ns() < monotonic_moment) {
    }
}

u64 psx_host_mono_ms() { return monotonic_ns() / 1000000; }

void psx_host_sleep_ms(u32 ms) {
    constexpr u32 LONGEST_MS = 1000000;
    if (ms) sleep_ns(u64{std::min(ms, LONGEST_MS)} * 1000000);
}

i64 wall_clock_seconds() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return now.tv_sec;
}

static void put_digits(char* to, int count, i64 value) {
    for (int i = count - 1; i >= 0; --i, value /= 10) to[i] = static_cast<char>('0' + value % 10);
}

void utc_stamp(i64 seconds_since_1970, char (&out)[24]) {
    constexpr i64 last = 253402300799; // the end of the year 9999
    const i64 seconds = seconds_since_1970 < 0 ? 0 : seconds_since_1970 > last ? last : seconds_since_1970;
    const i64 second_of_day = seconds % 86400;

    // Years are counted from March here. The leap day is then the last day of a year, and the month follows from the day alone.
    const i64 day = seconds / 86400 + 719468; // days since 1 March of the year 0
    const i64 era = day / 146097;             // eras of 400 years
    const i64 day_of_era = day % 146097;
    const i64 year_of_era = (day_of_era - day_of_era / 1460 + day_of_era / 36524 - day_of_era / 146096) / 365;
    const i64 day_of_year = day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100);
    const i64 month_from_march = (5 * day_of_year + 2) / 153;
    const i64 month = month_from_march < 10 ? month_from_march + 3 : month_from_march - 9;

    __builtin_memcpy(out, "0000-00-00T00:00:00Z", 21);
    put_digits(out, 4, era * 400 + year_of_era + (month <= 2));
    put_digits(out + 5, 2, month);
    put_digits(out + 8, 2, day_of_year - (153 * month_from_march + 2) / 5 + 1);
    put_digits(out + 11, 2, second_of_day / 3600);
    put_digits(out + 14, 2, second_of_day / 60 % 60);
    put_digits(out + 17, 2, second_of_day % 60);
}
