// Chooses the internal resolution while a render thread draws, based on how long that thread takes for a frame. It also detects
// when the guest itself is slow, because fewer pixels wouldn't help then.
#pragma once

#include "runtime/resolution/levels.h"

struct DynrtParams {
    double window_s = 0.25;      // length of a measurement
    double budget_margin = 0.15; // share of a frame period that should stay free
    int over_windows = 2;        // number of windows over budget before a step down
    double interval_load = 1;    // at this load, a step down doesn't wait for over_windows
    // The render thread is behind if emulation has to wait for it for this share of the time.
    double bp_high = 0.05;
    double bp_low = 0.01; // below this share, the render thread isn't behind
    double guest_slow_factor = 1.03, guest_idle_factor = 0.9;
    double up_load = 0.7; // highest load that may be predicted for the next level before a step up
    double up_credit_s = 3, up_spacing_s = 2;
    double strike_expiry_s = 2;
    double min_frame_ratio = 0.5; // number of drawn frames that a window needs, per guest frame
    double descent_s = 6;         // how long steps down may skip levels after a new scene begins; 0 means never
    double descent_target_load = 0.78;
    LevelParams levels = {.unbound_block_s = 20, .unbound_block_max_s = 320, .scaled_share = 0.8};
};

struct DynrtSample {
    double period_s;       // period of the guest's frames
    double interval_s;     // time since the last sample
    int frames;            // number of frames that the render thread has finished since then
    double render_s;       // how long the render thread worked
    double backpressure_s; // how long emulation waited for the render thread
    bool unstable;
    double frame_gen_s; // the part of render_s that was spent on pictures between the guest's frames
};

struct DynrtWindow {
    double period, interval, render, backpressure, frame_gen;
    int samples, frames;
};

struct DynrtController {
    DynrtParams params;
    ResolutionLevels levels;
    DynrtWindow window;                                      // the window that is being measured
    double load, load_without_frame_gen, bp_share, guest_hz; // results of the last window
    bool guest_bound, over;
    int over_windows;
    int strike_level; // the level before a step down that saved too little, or 0
    double strike_at;
    bool descent_armed, descent_used;
    double descent_until; // end of the descent, or 0 until the first window after it was armed
    u64 guest_bound_windows, thin_windows, fast_downs;
};

void dynrt_init(DynrtController& c, const DynrtParams& params, int floor, int levels, int start);
int dynrt_sample(DynrtController& c, double now, const DynrtSample& sample); // returns the level to use from now on
void dynrt_hold(DynrtController& c, double now, double seconds);
int dynrt_force(DynrtController& c, int level); // 0 lets the controller choose again
void dynrt_arm_descent(DynrtController& c);     // call when a new scene begins
int dynrt_descent_target(const DynrtController& c, double load, int level);
