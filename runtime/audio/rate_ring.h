// A ring buffer between two clocks: frames come in as guest time passes, and leave at the pace of the host's device. A
// resampler changes its ratio by up to half a percent to keep the fill level near its target, so that neither side runs dry.
//
// Pushing and pulling may happen on different threads, but the callers have to lock.
#pragma once

#include "common/types.h"

struct RabConfig {
    int channels;
    double in_rate, out_rate;
    int taps;   // length of the filter, even
    int phases; // number of filters, one for each position between two samples
    double target_ms;
    double capacity_ms;
    double kp, ki;         // the controller's gain for the fill error, and for its integral
    double max_adjust;     // largest change of the ratio
    double filter_ms;      // time constant that smooths the fill error
    double slew_pct_per_s; // how fast the ratio may change
    double deadband_ms;    // smaller fill errors are ignored
};
void rab_config_defaults(RabConfig* config);

struct RabStats {
    u64 pushed, pulled;
    u64 underruns; // frames pulled without input, after the ring was first filled
    u64 overflows; // frames of input dropped to make room, or because they would have been late
    double fill_ms, correction;
};

struct RabState {
    RabConfig config;
    float* filter; // one row of `taps` per phase
    float* ring;
    u64 ring_frames;
    u64 write_pos;   // number of frames pushed so far
    double read_pos; // position of the next frame to pull, counted like write_pos
    double step;
    double err_filtered, integral, adjust;
    double late_ms; // how long the ring has been fuller than steering needs
    float gain;     // current volume factor, from 0 to 1, for fading in and out
    bool primed;    // set once the fill level has reached its target
    bool paused;    // set while no input is expected
    float last[2];
    bool cut;                         // set if frames were dropped since the last one was pulled
    float before_cut[2], before_gain; // the last frame before the cut, and how much of it is still mixed in
    RabStats stats;
};

enum RabError { RAB_OK, RAB_NULL, RAB_CHANNELS, RAB_TAPS, RAB_PHASES, RAB_RATE, RAB_NO_FILTER, RAB_NO_RING };
int rab_init(RabState* state, const RabConfig* config);
void rab_free(RabState* state);

void rab_push(RabState* state, const i16* samples, int frames);
int rab_pull(RabState* state, i16* out, int frames); // always fills `out`, with silence if necessary

// Call this when no input will come for a while. The rest of the input still plays. When the ring is empty then, that is no
// underrun, and doesn't change the ratio.
void rab_pause(RabState* state);
// Call this when input resumes. If the ring has run low, there is silence until it has reached its target again, because
// playing at once would cause one short gap after another.
void rab_refill(RabState* state);

double rab_fill_ms(const RabState* state);
void rab_get_stats(const RabState* state, RabStats* out);
