// Finds out whether two renderings of the same music sound alike. It compares how their loudness changes, not their samples.
#pragma once

#include "common/types.h"

struct ShadowVerifier {
    static constexpr int POINTS = 1024; // size of a window: 1.5 seconds, with one point every 64 frames
    static constexpr int CALIBRATION_SAMPLES = 3;

    // Current loudness: left and right of the console's mix, then left and right of the finer one.
    float followers[4];
    int frames_to_point;
    float history[4][POINTS];
    int points;

    float level_ratios[CALIBRATION_SAMPLES];
    int calibration_count;
    bool calibrated;
    float gain; // factor that makes the finer rendering as loud as the console's

    bool proven;
    int strikes;
    int good_run, good_run_required;
    u64 reverts;
    float correlation, level_ratio; // results for the last window
    char reason[160];
};

void shadow_verifier_init(ShadowVerifier* state);

// Compares one frame of each rendering. Samples range from -1 to 1.
void shadow_verifier_judge(ShadowVerifier* state, float canon_left, float canon_right, float shadow_left, float shadow_right);
