#include "runtime/devices/spu/shadow_verifier.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

static constexpr int FRAMES_PER_POINT = 64;
static constexpr int MAX_LAG = 28;
static constexpr int COMPARED = ShadowVerifier::POINTS - 2 * MAX_LAG;
static constexpr float SILENCE = 0.002f;
static constexpr double NO_VARIANCE = 1e-10;
static constexpr int MAX_CALIBRATIONS = 6;
static constexpr int MAX_STRIKES = 3;
static constexpr int MAX_GOOD_RUN = 16;

enum Verdict { GOOD, BAD, UNDECIDED };

void shadow_verifier_init(ShadowVerifier* state) {
    *state = {};
    state->frames_to_point = FRAMES_PER_POINT;
    state->gain = 1.0f;
    state->good_run_required = 1;
}

static double mean(const float* values, int count) {
    double sum = 0;
    for (int i = 0; i < count; ++i) sum += values[i];
    return sum / count;
}

static double variance(const float* values, int count) {
    const double average = mean(values, count);
    double sum = 0;
    for (int i = 0; i < count; ++i) sum += (values[i] - average) * (values[i] - average);
    return sum / count;
}

static double pearson(const float* a, const float* b, int count) {
    const double mean_a = mean(a, count), mean_b = mean(b, count);
    double ab = 0, aa = 0, bb = 0;
    for (int i = 0; i < count; ++i) {
        const double da = a[i] - mean_a, db = b[i] - mean_b;
        ab += da * db;
        aa += da * da;
        bb += db * db;
    }
    return aa > 0 && bb > 0 ? ab / std::sqrt(aa * bb) : 0;
}

// Returns the best correlation over a range of delays. Ignores a channel whose loudness is constant.
static double correlate(const ShadowVerifier& v, bool (&moves)[2]) {
    double best = -1;
    for (int lag = 0; lag <= MAX_LAG; ++lag) {
        double sum = 0;
        for (int side = 0; side < 2; ++side)
            if (moves[side]) sum += pearson(v.history[side] + lag, v.history[2 + side], COMPARED);
        best = std::max(best, sum / (moves[0] + moves[1]));
    }
    return best;
}

// Collects ratios of the two levels. When three in a row agree, adjusts the gain so that both renderings are equally loud.
static void calibrate(ShadowVerifier& v, float ratio) {
    std::rotate(v.level_ratios, v.level_ratios + 1, v.level_ratios + ShadowVerifier::CALIBRATION_SAMPLES);
    v.level_ratios[ShadowVerifier::CALIBRATION_SAMPLES - 1] = ratio;
    if (++v.calibration_count < ShadowVerifier::CALIBRATION_SAMPLES) return;
    const float average = static_cast<float>(mean(v.level_ratios, ShadowVerifier::CALIBRATION_SAMPLES));
    for (const float sample : v.level_ratios)
        if (std::fabs(sample - average) > 0.1f * average) return;
    v.gain = std::clamp(v.gain / average, 0.25f, 4.0f);
    v.calibrated = true;
}

static Verdict judge_window(ShadowVerifier& v, bool steady) {
    const float ratio = v.level_ratio;
    const bool loose = ratio >= 0.55f && ratio <= 1.6f;
    if (!v.calibrated && (v.correlation >= 0.7f || steady)) {
        if (ratio >= 0.85f && ratio <= 1.15f) return GOOD;
        if (ratio < 0.2f || ratio > 5.0f) return BAD;
        if (v.calibration_count >= MAX_CALIBRATIONS) return loose ? GOOD : BAD;
        calibrate(v, ratio);
        return UNDECIDED;
    }
    return loose && (v.correlation >= 0.5f || steady) ? GOOD : BAD;
}

static void revert(ShadowVerifier& v) {
    snprintf(v.reason, sizeof v.reason,
             "shadow/canon correlation %.2f, level ratio %.2f (driver variant or unsupported feature)",
             static_cast<double>(v.correlation), static_cast<double>(v.level_ratio));
    v.good_run_required = std::min(v.good_run_required * 2, MAX_GOOD_RUN);
    v.proven = false;
    v.good_run = v.strikes = 0;
    ++v.reverts;
}

static void count_verdict(ShadowVerifier& v, Verdict verdict) {
    if (verdict == GOOD) {
        if (v.proven) {
            v.strikes = std::max(0, v.strikes - 1);
        } else if (++v.good_run >= v.good_run_required) {
            v.proven = true;
            v.strikes = 0;
        }
    } else if (verdict == BAD) {
        if (!v.proven)
            v.good_run = 0;
        else if (++v.strikes >= MAX_STRIKES)
            revert(v);
    }
}

static void finish_window(ShadowVerifier& v) {
    constexpr int POINTS = ShadowVerifier::POINTS;
    const double canonical = (mean(v.history[0], POINTS) + mean(v.history[1], POINTS)) / 2;
    if (canonical < SILENCE) return;
    const double shadow = (mean(v.history[2], POINTS) + mean(v.history[3], POINTS)) / 2;
    bool moves[2];
    for (int side = 0; side < 2; ++side) moves[side] = variance(v.history[side], POINTS) > NO_VARIANCE;
    const bool steady = !moves[0] && !moves[1];
    v.level_ratio = static_cast<float>(shadow / canonical);
    v.correlation = steady ? 1.0f : static_cast<float>(correlate(v, moves));
    count_verdict(v, judge_window(v, steady));
}

void shadow_verifier_judge(ShadowVerifier* state, float canon_left, float canon_right, float shadow_left, float shadow_right) {
    ShadowVerifier& v = *state;
    const float inputs[4] = {canon_left, canon_right, shadow_left, shadow_right};
    for (int i = 0; i < 4; ++i) v.followers[i] += 0.0075f * (std::fabs(inputs[i]) - v.followers[i]);
    if (--v.frames_to_point > 0) return;
    v.frames_to_point = FRAMES_PER_POINT;
    for (int i = 0; i < 4; ++i) v.history[i][v.points] = v.followers[i];
    if (++v.points < ShadowVerifier::POINTS) return;
    v.points = 0;
    finish_window(v);
}
