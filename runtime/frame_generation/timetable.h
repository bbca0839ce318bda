// Schedules the pictures between two of the guest's evenly over its frame, and says which moment each of them shows. The
// guest's newer picture comes last. Times are in nanoseconds unless a name says otherwise.
#pragma once

#include "common/types.h"

int fg_slots(double period, double rate);                 // display refreshes during a frame; in seconds and Hz
double fg_step_s(double period, double rate, int n);      // from one picture to the next. A rate of 0: unknown
u64 fg_next_due(u64 due, u64 now, u64 step);              // keeps the rhythm unless the picture was late
double fg_clock_phase(u64 elapsed, u64 step, u64 period); // the next one's position within the frame, below 1; 0: no room

struct FgTimetable {
    int n = 0; // pictures between the two; 0: nothing is planned
    int k = 0; // the next one, from 1; n + 1: the guest's own
    u64 start = 0, step = 0, period = 0;
    u64 due = 0;

    void begin(u64 now, double period_s, double rate, int pictures);
    double phase(u64 now) const { return k > n ? 0 : fg_clock_phase(now - start, step, period); } // 0: the guest's own is next
    void next(u64 now) { k++, due = fg_next_due(due, now, step); }                                // one was shown
    void end(u64 now) { n = 0, due = fg_next_due(due, now, step); }                               // the guest's own was
};
