// Tells whether two renderings of the same music sound alike: it compares how their loudness moves, not the samples.
#pragma once

#include "common/types.h"

struct ShadowVerifier {
    static constexpr int POINTS = 1024; // a window: 1.5 seconds, one point every 64 frames
    static constexpr int CALIBRATION_SAMPLES = 3;

    float followers[4]; // loudness now: canonical left and right, shadow left and right
    int frames_to_point;
    float history[4][POINTS];
    int points;

    float level_ratios[CALIBRATION_SAMPLES];
    int calibration_count;
    bool calibrated;
    float gain; // for the shadow, so that both are equally loud

    bool proven;
    int strikes;
    int good_run, good_run_required;
    u64 reverts;
    float correlation, level_ratio; // of the last window
    char reason[160];
};

void shadow_verifier_init(ShadowVerifier* state);

// One frame of each, as samples in -1..1.
void shadow_verifier_judge(ShadowVerifier* state, float canon_left, float canon_right, float shadow_left, float shadow_right);
