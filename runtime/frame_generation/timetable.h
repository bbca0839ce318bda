// Schedules the generated pictures evenly over the guest's frame, and computes which moment each of them shows. The newer one
// of the guest's two pictures comes last. Times are in nanoseconds unless a name or comment says otherwise.
#pragma once

#include "common/types.h"

// Returns how often the display refreshes during a frame. The period is in seconds, the rate in Hz.
int fg_slots(double period, double rate);
// Returns the time from one picture to the next, in seconds, if n pictures are generated. A rate of 0 means unknown.
double fg_step_s(double period, double rate, int n);
// Returns when the next picture is due. The rhythm is kept unless the last picture was late.
u64 fg_next_due(u64 due, u64 now, u64 step);
// Returns the position of the next picture within the frame, which is below 1. Returns 0 if there is no room for another
// picture.
double fg_clock_phase(u64 elapsed, u64 step, u64 period);

struct FgTimetable {
    int n = 0; // number of pictures between the two frames; 0 if none are planned
    int k = 0; // the next picture, counted from 1; n + 1 is the guest's own
    u64 start = 0, step = 0, period = 0;
    u64 due = 0;

    void begin(u64 now, double period_s, double rate, int pictures);
    // Returns the position of the next picture between the two frames, or 0 if the guest's own picture is next.
    double phase(u64 now) const { return k > n ? 0 : fg_clock_phase(now - start, step, period); }
    // Call when a generated picture was shown.
    void next(u64 now) { k++, due = fg_next_due(due, now, step); }
    // Call when the guest's own picture was shown.
    void end(u64 now) { n = 0, due = fg_next_due(due, now, step); }
};
