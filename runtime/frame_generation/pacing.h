// Decides how many pictures fit between two of the guest's, and when to stop generating any for a while. Times are in seconds.
// Nothing here locks or allocates.
#pragma once

#include "runtime/frame_generation/timetable.h"

constexpr double FG_LONG_AGO = -1e30;

double fg_plan_hz(double period, double rate); // the display's rate, rounded to whole refreshes per guest frame
// Returns how many pictures to generate in the time that real_cost leaves of `share` of the period, at most `cap`. gen_cost 0:
// unknown.
int fg_plan(double period, double rate, double real_cost, double gen_cost, double share, int cap);

// --- Pauses after a problem; longer if another one soon follows ---
struct FgBreaker {
    double hold_until, hold, last_end;
    double base, max, window; // the first hold, the longest, and what counts as soon
    u32 trips;
    const char* reason;
};
void fg_breaker_init(FgBreaker* b, double base, double max, double window);
// Starts a hold and returns its length. A hold that is still running isn't changed, and its end is returned.
double fg_breaker_trip(FgBreaker* b, double now, const char* reason);
bool fg_breaker_open(const FgBreaker* b, double now); // pictures may be generated

// --- What a picture costs. If that was too much for a while, one more is tried to see whether it still is ---
struct FgCost {
    double avg;
    u32 samples, skipped, probes;
    int cold; // samples to skip, because something had to be created first
    bool probing;
    double over_since, probe_start; // over_since: since when the cost is too high; -1: it isn't
    double interval, interval_base, interval_max;
    bool clamp_spikes;
};
void fg_cost_init(FgCost* c, double interval_base, double interval_max);
void fg_cost_cold(FgCost* c, int samples);
void fg_cost_add(FgCost* c, double sample, double budget);
double fg_cost_estimate(FgCost* c, double now, double budget); // 0: unknown

// --- The most pictures per frame: reduced as soon as a frame is late, and raised by one after every quiet interval ---
struct FgCeiling {
    int cur, max;
    double last, interval;
};
void fg_ceiling_init(FgCeiling* c, int max, double interval);
void fg_ceiling_trip(FgCeiling* c, int in_use, double now);
int fg_ceiling_get(FgCeiling* c, double now);

// --- Whether the guest's frames are on time ---
struct FgPace {
    double next;
    bool started;
};
bool fg_pace_note(FgPace* p, double now, double period, double slack); // call for each frame; true: it is late
