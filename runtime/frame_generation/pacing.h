// How many pictures fit between two of the guest's, and when to leave it for a while. In seconds. Nothing here locks or
// allocates.
#pragma once

#include "runtime/frame_generation/timetable.h"

constexpr double FG_LONG_AGO = -1e30;

double fg_plan_hz(double period, double rate); // at which the display's beats fall on the guest's frames
// Pictures to generate: what real_cost leaves of `share` of the period, at most `cap`. gen_cost 0: unknown.
int fg_plan(double period, double rate, double real_cost, double gen_cost, double share, int cap);

// --- Leaves it after trouble, longer each time that comes soon again ---
struct FgBreaker {
    double hold_until, hold, last_end;
    double base, max, window; // the first hold, the longest, and how soon is soon
    u32 trips;
    const char* reason;
};
void fg_breaker_init(FgBreaker* b, double base, double max, double window);
// Answers the hold's length, or its end while it lasts.
double fg_breaker_trip(FgBreaker* b, double now, const char* reason);
bool fg_breaker_open(const FgBreaker* b, double now); // pictures may be generated

// --- What a picture costs. When it was too much for a while, one more try tells whether it still is ---
struct FgCost {
    double avg;
    u32 samples, skipped, probes;
    int cold; // samples that don't count: something had to be made first
    bool probing;
    double over_since, probe_start; // over_since -1: it isn't too much
    double interval, interval_base, interval_max;
    bool clamp_spikes;
};
void fg_cost_init(FgCost* c, double interval_base, double interval_max);
void fg_cost_cold(FgCost* c, int samples);
void fg_cost_add(FgCost* c, double sample, double budget);
double fg_cost_estimate(FgCost* c, double now, double budget); // 0: unknown

// --- The most pictures a frame: fewer at once when one came late, one more after every quiet interval ---
struct FgCeiling {
    int cur, max;
    double last, interval;
};
void fg_ceiling_init(FgCeiling* c, int max, double interval);
void fg_ceiling_trip(FgCeiling* c, int in_use, double now);
int fg_ceiling_get(FgCeiling* c, double now);

// --- Whether the guest's frames come in time ---
struct FgPace {
    double next;
    bool started;
};
bool fg_pace_note(FgPace* p, double now, double period, double slack); // with each frame: it is late
