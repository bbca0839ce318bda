#include "runtime/frame_generation/timetable.h"

#include <algorithm>

// As a fraction of a period. It is less than 1, because refreshes and frames never coincide exactly.
constexpr double ALMOST_A_PERIOD = 0.985;

int fg_slots(double period, double rate) {
    constexpr int MOST = 64;
    if (period <= 0 || rate <= 0) return 0;
    int slots = 1;
    while (slots < MOST && slots / (period * rate) < ALMOST_A_PERIOD) slots++;
    return slots;
}

// If there are enough pictures, each refresh shows another one. Fewer pictures are spread over the frame, because the picture
// would freeze for the rest of it otherwise.
double fg_step_s(double period, double rate, int n) {
    const int pictures = std::max(n, 0) + 1;
    if (rate > 0 && pictures >= fg_slots(period, rate)) return 1 / rate;
    return std::max(period, 0.0) / pictures;
}

u64 fg_next_due(u64 due, u64 now, u64 step) {
    const bool on_the_beat = due != 0 && due <= now && now - due < step / 2;
    return (on_the_beat ? due : now) + step;
}

double fg_clock_phase(u64 elapsed, u64 step, u64 period) {
    if (period == 0) return 0;
    const double phase = double(elapsed + step) / double(period);
    return phase < ALMOST_A_PERIOD ? phase : 0;
}

void FgTimetable::begin(u64 now, double period_s, double rate, int pictures) {
    n = pictures;
    k = 1;
    start = now;
    step = u64(fg_step_s(period_s, rate, n) * 1e9);
    period = u64(period_s * 1e9);
    if (due < start || due > start + step) due = start;
}
