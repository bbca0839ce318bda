// The common part of both controllers of the internal resolution. It contains the levels, a model of what a frame costs at each
// level, and a record of steps that went wrong.
//
// A level is a scale: the renderer draws level x level pixels for each of the console's.
#pragma once

#include "common/types.h"

constexpr int HIGHEST_LEVEL = 32;
constexpr double LONG_AGO = -1e9;

// All times are in seconds.
struct LevelParams {
    // A step down from a level is a relapse if it follows the step up to that level within this time.
    double relapse_window_s = 10;
    // After a relapse, steps up to the level are blocked for this long. The time doubles with every relapse.
    double relapse_block_s = 10;
    double relapse_block_max_s = 160;
    double relapse_forget_s = 60; // after this long at a level, its relapses are forgotten
    // Share of the predicted saving that a step down has to reach. If it saves less, the number of pixels isn't the problem.
    double bound_ratio = 0.3;
    // Steps down are then blocked for this long. The time doubles every time.
    double unbound_block_s = 30;
    double unbound_block_max_s = 480;
    double unbound_reset_s = 300;
    double scaled_share = 0.6; // initial estimate of the share of a frame's cost that grows with its pixels
    double share_rate = 0.3;   // how fast measurements change that estimate
    double window_most_s = 1;  // longest duration of a window on the host
    double gap_factor = 4;     // in frame periods; a single frame that takes longer is ignored
    double gap_hold_s = 1;
};

// Measures the effect of the latest change of level. The probe is open until two windows have been measured.
struct LevelProbe {
    bool open;
    int before, after;
    int windows;
    double load_before, load_predicted, backpressure_before;
};

struct ResolutionLevels {
    LevelParams params;
    int floor, ceiling, level;
    int forced; // level that was forced; 0 if the controller may choose
    double scaled_share;
    double entered_at[HIGHEST_LEVEL + 1]; // time of the last step up to each level
    double up_blocked_until[HIGHEST_LEVEL + 1], relapse_block[HIGHEST_LEVEL + 1];
    double down_blocked_until, unbound_block, unbound_at;
    double last_step, last_down;
    double held_until;
    double frame_periods;  // duration of the last frame, in frame periods
    double gap_held_until; // end of the hold that the last gap caused
    double up_credit;      // seconds during which the next level would have fitted
    LevelProbe probe;
    u64 downs, ups, undos, relapses, windows, held_windows;
    const char* last_reason; // reason for the latest decision; a string literal
};

void levels_init(ResolutionLevels& l, const LevelParams& params, int floor, int levels, int start);
int levels_force(ResolutionLevels& l, int level); // a level of 0 lets the controller choose again
double levels_predict(const ResolutionLevels& l, double cost, int from, int to);
double levels_up_blocked_s(const ResolutionLevels& l, int level, double now);

void levels_hold(ResolutionLevels& l, double now, double seconds);
// Returns true if a frame that took `periods` frame periods has to be ignored, together with the window that it belongs to.
// This is the case during a hold, and if the frame is a gap, which means that it took far longer than the previous one. Several
// slow frames in a row aren't a gap but load, and end the hold that the first of them began.
bool levels_skip(ResolutionLevels& l, double now, double periods, bool unstable);

// --- Steps ---
void levels_step_up(ResolutionLevels& l, double now, double load);
void levels_step_down(ResolutionLevels& l, double now, double load, int to, double backpressure);
// Goes back to the level `to`, clamped to the floor and the ceiling. Returns false if that is already the current level.
bool levels_undo(ResolutionLevels& l, double now, int to, const char* reason);

// Counts a window for the probe. Returns true once the probe is complete, so that its result can be checked.
bool levels_probe_is_due(ResolutionLevels& l);
// Returns true if the last step went down, but saved too little.
bool levels_probe_failed(const ResolutionLevels& l, double load);
void levels_learn_share(ResolutionLevels& l, double load);
void levels_block_down(ResolutionLevels& l, double now);

void levels_forget_relapse(ResolutionLevels& l, double now);
// Adds `seconds` of credit for a step up if the next level would have fitted. Otherwise resets the credit to 0.
void levels_earn_credit(ResolutionLevels& l, double load, double up_load, double seconds);
