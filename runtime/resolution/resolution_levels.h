// What both controllers of the internal resolution have in common: levels, a model of what a frame costs at each of them,
// and a record of steps that went wrong. A level is a scale: the renderer draws level x level pixels for one of the
// console's.
#pragma once

#include "common/types.h"

constexpr int HIGHEST_LEVEL = 32;
constexpr double LONG_AGO = -1e9;

struct LevelParams {              // times in seconds
    double relapse_window_s = 10; // a step down from a level this soon after the step up to it is a relapse:
    double relapse_block_s = 10;  // steps up to it are then blocked for this long, doubled each time
    double relapse_block_max_s = 160;
    double relapse_forget_s = 60; // after this long at a level, its relapses are forgotten
    double bound_ratio = 0.3;     // share of the predicted saving that a step down has to reach; else pixels aren't the problem
    double unbound_block_s = 30;  // steps down are then blocked for this long, doubled each time
    double unbound_block_max_s = 480;
    double unbound_reset_s = 300;
    double scaled_share = 0.6; // share of a frame's cost that grows with its pixels; initial estimate
    double share_rate = 0.3;   // how fast measurements change that estimate
    double window_most_s = 1;  // longest window in the host's time
    double gap_factor = 4;     // frame periods: a single longer frame is ignored
    double gap_hold_s = 1;
};

// The latest change of level. It is open until two windows of measurements have shown its effect.
struct LevelProbe {
    bool open;
    int before, after;
    int windows;
    double load_before, load_predicted, backpressure_before;
};

struct ResolutionLevels {
    LevelParams params;
    int floor, ceiling, level;
    int forced; // 0: free to choose
    double scaled_share;
    double entered_at[HIGHEST_LEVEL + 1]; // last step up to it
    double up_blocked_until[HIGHEST_LEVEL + 1], relapse_block[HIGHEST_LEVEL + 1];
    double down_blocked_until, unbound_block, unbound_at;
    double last_step, last_down;
    double held_until;
    double frame_periods;  // of the last frame
    double gap_held_until; // end of the hold that the last gap caused
    double up_credit;      // seconds during which the next level would have fitted
    LevelProbe probe;
    u64 downs, ups, undos, relapses, windows, held_windows;
    const char* last_reason; // a constant text
};

void levels_init(ResolutionLevels& l, const LevelParams& params, int floor, int levels, int start);
int levels_force(ResolutionLevels& l, int level); // 0: free to choose again
double levels_predict(const ResolutionLevels& l, double cost, int from, int to);
double levels_up_blocked_s(const ResolutionLevels& l, int level, double now);

void levels_hold(ResolutionLevels& l, double now, double seconds);
// Whether to ignore a frame that took `periods` frame periods, and the window that it belongs to: during a hold, or if the
// frame is a gap, which means far longer than the previous one. Several slow frames in a row are load, and end the hold that
// the first one began.
bool levels_skip(ResolutionLevels& l, double now, double periods, bool unstable);

// --- Steps ---
void levels_step_up(ResolutionLevels& l, double now, double load);
void levels_step_down(ResolutionLevels& l, double now, double load, int to, double backpressure);
bool levels_undo(ResolutionLevels& l, double now, int to, const char* reason); // false: `to` is the current level

// Counts a window for the probe. Returns true once the probe is complete and can be judged.
bool levels_probe_is_due(ResolutionLevels& l);
bool levels_probe_failed(const ResolutionLevels& l, double load); // the last step went down, but saved too little
void levels_learn_share(ResolutionLevels& l, double load);
void levels_block_down(ResolutionLevels& l, double now);

void levels_forget_relapse(ResolutionLevels& l, double now);
// Adds `seconds` of credit for a step up if the next level would have fitted, else resets the credit.
void levels_earn_credit(ResolutionLevels& l, double load, double up_load, double seconds);
