// Chooses the internal resolution while a render thread draws, from what a frame costs that thread. It also notices when
// the guest itself is what takes long: then fewer pixels wouldn't help.
#pragma once

#include "runtime/resolution/resolution_levels.h"

struct DynrtParams {
    double window_s = 0.25;      // measured at a time
    double budget_margin = 0.15; // of a frame period, to stay free
    int over_windows = 2;        // over budget before a step down
    double interval_load = 1;    // a load that doesn't wait for that
    double bp_high = 0.05;       // share of the time that emulation waited for the thread: it is behind
    double bp_low = 0.01;        // it isn't
    double guest_slow_factor = 1.03, guest_idle_factor = 0.9;
    double up_load = 0.7; // predicted for the next level
    double up_credit_s = 3, up_spacing_s = 2;
    double strike_expiry_s = 2;
    double min_frame_ratio = 0.5; // drawn frames a window needs, to those of the guest
    double descent_s = 6;         // after a new scene, levels may be skipped on the way down for so long; 0: never
    double descent_target_load = 0.78;
    LevelParams levels = {.unbound_block_s = 20, .unbound_block_max_s = 320, .scaled_share = 0.8};
};

struct DynrtSample {
    double period_s;       // the guest's
    double interval_s;     // since the last one
    int frames;            // that the render thread finished meanwhile
    double render_s;       // its work
    double backpressure_s; // emulation waited for it
    bool unstable;
    double frame_gen_s; // of its work, for pictures between the guest's
};

struct DynrtWindow {
    double period, interval, render, backpressure, frame_gen;
    int samples, frames;
};

struct DynrtController {
    DynrtParams params;
    ResolutionLevels levels;
    DynrtWindow window;                                      // being measured
    double load, load_without_frame_gen, bp_share, guest_hz; // of the last one
    bool guest_bound, over;
    int over_windows;
    int strike_level; // before a step down that saved too little; 0: none
    double strike_at;
    bool descent_armed, descent_used;
    double descent_until; // 0: from the next window on
    u64 guest_bound_windows, thin_windows, fast_downs;
};

void dynrt_init(DynrtController& c, const DynrtParams& params, int floor, int levels, int start);
int dynrt_sample(DynrtController& c, double now, const DynrtSample& sample); // the level to use from now on
void dynrt_hold(DynrtController& c, double now, double seconds);
int dynrt_force(DynrtController& c, int level); // 0: chooses again
void dynrt_arm_descent(DynrtController& c);     // a new scene begins
int dynrt_descent_target(const DynrtController& c, double load, int level);
