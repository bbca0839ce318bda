// Chooses the internal resolution while the renderer draws on the emulation thread, from how busy the host is between the
// guest's frames. Plain arithmetic; all times are seconds of one clock.
#pragma once

#include "runtime/resolution/resolution_levels.h"

struct DynresParams {
    double window_s = 0.5;    // length of a measurement
    double late_factor = 1.1; // in frame periods: longer frames are late
    double busy_load = 0.9;   // step down at this load, together with
    int busy_late_frames = 2; // this many late frames in a window
    double overload = 0.92;   // step down after two windows at this load
    double down_target_load = 0.8;
    double down_spacing_s = 2;
    int down_urgent_late = 6; // with this many late frames, a step down ignores down_spacing_s
    double undo_delay_s = 1;
    double up_load = 0.75; // highest load predicted for the next level
    double up_credit_s = 3;
    double up_spacing_after_up_s = 3, up_spacing_after_down_s = 5;
    double step_cost_s = 0.004; // initial estimate
    LevelParams levels;
};

struct DynresSample {  // of one frame of the host
    double period_s;   // of the guest's frames
    double interval_s; // since the last sample
    double busy_s;     // the part of interval_s without waiting
    bool unstable;     // the sample says nothing about the game's load
};

struct DynresWindow {
    double period, busy, interval;
    int samples, late;
};

struct DynresController {
    DynresParams params;
    ResolutionLevels levels;
    DynresWindow window;        // being measured
    double load, previous_load; // of the last two windows; -1: none
    double vblank_hz;
    int late;
    bool up_ready, last_was_up;
    int undo_to; // 0: nothing to undo
    double undo_at;
    double step_cost; // how long a change of level takes
};

void dynres_init(DynresController& c, const DynresParams& params, int floor, int levels, int start);
// Returns the level to use from now on.
int dynres_sample(DynresController& c, double now, const DynresSample& sample);
void dynres_hold(DynresController& c, double now, double seconds); // makes no decisions for that long
int dynres_force(DynresController& c, int level);                  // 0: the controller chooses again
void dynres_note_step_cost(DynresController& c, double seconds);
