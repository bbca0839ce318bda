// Decides how many pictures fit between two of the guest's frames, and when to stop generating pictures for a while. Times are
// in seconds. The functions don't lock or allocate anything.
#pragma once

#include "runtime/frame_generation/timetable.h"

constexpr double FG_LONG_AGO = -1e30;

// Returns the display's refresh rate, rounded so that a guest frame lasts a whole number of refreshes.
double fg_plan_hz(double period, double rate);
// Returns how many pictures to generate, at most `cap`. All drawing together may take `share` of the period. real_cost is the
// time that the guest's own frame takes, and gen_cost the time for each generated picture, or 0 if that is unknown.
int fg_plan(double period, double rate, double real_cost, double gen_cost, double share, int cap);

// --- Pauses after a problem; longer if another one soon follows ---
struct FgBreaker {
    double hold_until, hold, last_end;
    // The length of the first hold, the longest length, and the time within which another problem makes the next hold longer.
    double base, max, window;
    u32 trips;
    const char* reason;
};
void fg_breaker_init(FgBreaker* b, double base, double max, double window);
// Starts a hold and returns its length. If a hold is still running, it isn't changed, and the time at which it ends is
// returned.
double fg_breaker_trip(FgBreaker* b, double now, const char* reason);
// Returns whether pictures may be generated.
bool fg_breaker_open(const FgBreaker* b, double now);

// --- What a picture costs. If that was too much for a while, one more is tried to see whether it still is ---
struct FgCost {
    double avg;
    u32 samples, skipped, probes;
    // Number of samples to skip. They are too high, because something had to be created first.
    int cold;
    bool probing;
    // over_since is the time since which the cost has been too high, or -1 if it isn't.
    double over_since, probe_start;
    double interval, interval_base, interval_max;
    bool clamp_spikes;
};
void fg_cost_init(FgCost* c, double interval_base, double interval_max);
void fg_cost_cold(FgCost* c, int samples);
void fg_cost_add(FgCost* c, double sample, double budget);
// Returns the estimated cost of a picture. Returns 0 if that is unknown, or if it is time to try another picture.
double fg_cost_estimate(FgCost* c, double now, double budget);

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
// Call for each frame. Returns whether the frame is late.
bool fg_pace_note(FgPace* p, double now, double period, double slack);
