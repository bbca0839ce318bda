// If pairs of eye pictures exceed their time budget, most are left out, and one is tried now and then. Plain arithmetic; times
// in milliseconds of one clock.
#pragma once

#include "common/types.h"

struct StereoShedPolicy {
    bool enabled = true;         // PSX_STEREO_SHED
    double budget = 0;           // for a pair; 0: unlimited
    double probe_interval = 250; // PSX_STEREO_SHED_PROBE_MS, 10 to 5000
    u32 max_streak = 8;          // left out in a row: PSX_STEREO_SHED_MAX_STREAK, 1 to 240
    double hysteresis = 0.9;     // share of the budget below which none are left out: PSX_STEREO_SHED_HYSTERESIS, 0.5 to 1
    double average = 0;          // of a pair
    bool shedding = false, probing = false;
    u32 streak = 0;
    u64 streak_start = 0;
    u64 published_at = 0;
    bool has_published = false;
    u64 pairs = 0, sheds = 0;
};

void stereo_shed_policy_configure_from_env(StereoShedPolicy* policy);
void stereo_shed_policy_set_budget(StereoShedPolicy* policy, double ms);
void stereo_shed_policy_reset(StereoShedPolicy* policy); // call when another kind of pair begins

// Whether to leave out the pair that is due now. If not, report how long it took to the function below.
bool stereo_shed_policy_should_shed(StereoShedPolicy* policy, u64 now);
void stereo_shed_policy_note_pair(StereoShedPolicy* policy, double ms, u64 now, bool published);

u32 stereo_shed_policy_streak_ms(const StereoShedPolicy* policy, u64 now);
u64 stereo_shed_policy_pair_age_ms(const StereoShedPolicy* policy, u64 now); // 0: there was none
