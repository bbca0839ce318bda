// Decides which pairs of eye pictures to leave out. If pairs exceed their time budget, most are left out, and one is tried now
// and then. This is plain arithmetic. Times are in milliseconds of any one clock.
#pragma once

#include "common/types.h"

struct StereoShedPolicy {
    bool enabled = true;         // PSX_STEREO_SHED
    double budget = 0;           // time for a pair; 0 means no limit
    double probe_interval = 250; // PSX_STEREO_SHED_PROBE_MS, 10 to 5000
    u32 max_streak = 8;          // most pairs to leave out in a row: PSX_STEREO_SHED_MAX_STREAK, 1 to 240
    // Share of the budget below which no pairs are left out: PSX_STEREO_SHED_HYSTERESIS, 0.5 to 1.
    double hysteresis = 0.9;
    double average = 0; // average time of a pair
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

// Returns true if the pair that is due now has to be left out. If it returns false, the caller has to draw the pair, and then
// call stereo_shed_policy_note_pair() with the time that it took.
bool stereo_shed_policy_should_shed(StereoShedPolicy* policy, u64 now);
void stereo_shed_policy_note_pair(StereoShedPolicy* policy, double ms, u64 now, bool published);

u32 stereo_shed_policy_streak_ms(const StereoShedPolicy* policy, u64 now);
u64 stereo_shed_policy_pair_age_ms(const StereoShedPolicy* policy, u64 now); // returns 0 if there was no pair
