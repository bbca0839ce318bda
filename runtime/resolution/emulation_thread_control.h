// Chooses the internal resolution while the renderer draws on the emulation thread, based on how busy the host is between the
// guest's frames. This is plain arithmetic. All times are in seconds of any one clock.
#pragma once

#include "runtime/resolution/levels.h"

struct DynresParams {
    double window_s = 0.5;    // length of a measurement
    double late_factor = 1.1; // frames that take longer than this many periods are late
    double busy_load = 0.9;   // load at which the level is lowered if busy_late_frames were late as well
    int busy_late_frames = 2; // number of late frames in a window
    double overload = 0.92;   // load at which the level is lowered after two windows
    double down_target_load = 0.8;
    double down_spacing_s = 2;
    int down_urgent_late = 6; // with this many late frames, a step down doesn't wait for down_spacing_s
    double undo_delay_s = 1;
    double up_load = 0.75; // the level is raised if the load predicted for the next one is at most this
    double up_credit_s = 3;
    double up_spacing_after_up_s = 3, up_spacing_after_down_s = 5;
    double step_cost_s = 0.004; // initial estimate of how long a change of level takes
    LevelParams levels;
};

// Measurements of one frame of the host.
struct DynresSample {
    double period_s;   // period of the guest's frames
    double interval_s; // time since the last sample
    double busy_s;     // the part of interval_s in which the host didn't wait
    bool unstable;     // the sample doesn't reflect the game's load
};

struct DynresWindow {
    double period, busy, interval;
    int samples, late;
};

struct DynresController {
    DynresParams params;
    ResolutionLevels levels;
    DynresWindow window;        // the window that is being measured
    double load, previous_load; // load of the latest window, and of the one before it or -1
    double vblank_hz;
    int late;
    bool up_ready, last_was_up;
    int undo_to; // level to return to, or 0 if there is nothing to undo
    double undo_at;
    double step_cost; // how long a change of level takes
};

void dynres_init(DynresController& c, const DynresParams& params, int floor, int levels, int start);
// Returns the level to use from now on.
int dynres_sample(DynresController& c, double now, const DynresSample& sample);
void dynres_hold(DynresController& c, double now, double seconds); // makes no decisions for that many seconds
int dynres_force(DynresController& c, int level);                  // a level of 0 lets the controller choose again
void dynres_note_step_cost(DynresController& c, double seconds);
