#include "runtime/render_pass/stereo_shed_policy.h"

#include "platform/environment.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

// Clamps `number` to the limits. NaN becomes `lowest`.
static double bounded(double number, double lowest, double highest) {
    return number >= lowest ? std::min(number, highest) : lowest;
}

void stereo_shed_policy_configure_from_env(StereoShedPolicy* p) {
    p->enabled = env_on("PSX_STEREO_SHED", p->enabled);
    p->probe_interval = bounded(env_real("PSX_STEREO_SHED_PROBE_MS", p->probe_interval), 10, 5000);
    p->max_streak = u32(env_number("PSX_STEREO_SHED_MAX_STREAK", int(p->max_streak), 1, 240));
    p->hysteresis = bounded(env_real("PSX_STEREO_SHED_HYSTERESIS", p->hysteresis), 0.5, 1);
}

void stereo_shed_policy_set_budget(StereoShedPolicy* p, double ms) { p->budget = ms > 0 ? ms : 0; }

void stereo_shed_policy_reset(StereoShedPolicy* p) {
    p->average = 0;
    p->shedding = p->probing = false;
    p->streak = 0;
    p->streak_start = 0;
    p->pairs = 0;
}

static void begin_streak(StereoShedPolicy* p, u64 now) {
    p->streak = 0;
    p->streak_start = now;
}

bool stereo_shed_policy_should_shed(StereoShedPolicy* p, u64 now) {
    if (!p->enabled || p->budget <= 0) return false;
    if (p->average > p->budget && !p->shedding) {
        p->shedding = true;
        begin_streak(p, now);
    }
    if (p->average < p->budget * p->hysteresis) {
        p->shedding = false;
        p->streak = 0;
    }
    if (!p->shedding) return false;
    if (p->streak < p->max_streak && double(now - p->streak_start) < p->probe_interval) {
        p->streak++;
        p->sheds++;
        return true;
    }
    p->probing = true;
    begin_streak(p, now);
    return false;
}

void stereo_shed_policy_note_pair(StereoShedPolicy* p, double ms, u64 now, bool published) {
    ms = std::max(ms, 0.0);
    if (p->probing) {
        p->average = ms;
        if (ms <= p->budget) p->shedding = false;
    } else {
        p->average = p->pairs ? 0.1 * ms + 0.9 * p->average : ms;
    }
    p->probing = false;
    p->pairs++;
    if (!published) return;
    p->published_at = now;
    p->has_published = true;
}

u32 stereo_shed_policy_streak_ms(const StereoShedPolicy* p, u64 now) {
    return p->shedding && now >= p->streak_start ? u32(std::min<u64>(now - p->streak_start, ~0u)) : 0;
}

u64 stereo_shed_policy_pair_age_ms(const StereoShedPolicy* p, u64 now) {
    return p->has_published && now >= p->published_at ? now - p->published_at : 0;
}
