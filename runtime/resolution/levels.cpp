#include "runtime/resolution/levels.h"

#include <algorithm>
#include <iterator>
#include <utility>

static double squared(int level) { return double(level) * level; }

void levels_init(ResolutionLevels& l, const LevelParams& params, int floor, int levels, int start) {
    l = {};
    l.params = params;
    l.ceiling = std::clamp(levels, 1, HIGHEST_LEVEL);
    l.floor = std::clamp(floor, 1, l.ceiling);
    l.level = std::clamp(start, l.floor, l.ceiling);
    l.scaled_share = params.scaled_share;
    std::fill(std::begin(l.entered_at), std::end(l.entered_at), LONG_AGO);
    std::fill(std::begin(l.relapse_block), std::end(l.relapse_block), params.relapse_block_s);
    l.unbound_block = params.unbound_block_s;
    l.unbound_at = l.last_step = l.last_down = LONG_AGO;
    l.last_reason = "start";
}

int levels_force(ResolutionLevels& l, int level) {
    l.forced = level > 0 ? std::clamp(level, l.floor, l.ceiling) : 0;
    if (l.forced) l.level = l.forced;
    l.last_reason = l.forced ? "forced" : "force released";
    return l.level;
}

double levels_predict(const ResolutionLevels& l, double cost, int from, int to) {
    if (from <= 0 || to <= 0) return cost;
    return cost * (squared(to) / squared(from) * l.scaled_share + (1 - l.scaled_share));
}

double levels_up_blocked_s(const ResolutionLevels& l, int level, double now) {
    return level < 0 || level > HIGHEST_LEVEL ? 0 : std::max(0.0, l.up_blocked_until[level] - now);
}

void levels_hold(ResolutionLevels& l, double now, double seconds) {
    l.held_until = std::max(l.held_until, now + std::max(seconds, 0.0));
}

static bool is_gap(ResolutionLevels& l, double now, double periods) {
    const double before = std::exchange(l.frame_periods, periods), longest = l.params.gap_factor;
    if (periods <= longest) return false;
    if (before <= longest / 2) return true;
    if (l.held_until == l.gap_held_until) l.held_until = std::min(l.held_until, now);
    return false;
}

bool levels_skip(ResolutionLevels& l, double now, double periods, bool unstable) {
    const bool gap = is_gap(l, now, periods);
    if (unstable || now < l.held_until) return true;
    if (!gap) return false;
    levels_hold(l, now, l.params.gap_hold_s);
    l.gap_held_until = l.held_until;
    l.last_reason = "gap";
    return true;
}

// --- Steps ---

static void step(ResolutionLevels& l, double now, double load, int to, double backpressure) {
    l.probe = {true, l.level, to, 0, load, levels_predict(l, load, l.level, to), backpressure};
    l.level = to;
    l.last_step = now;
    l.up_credit = 0;
}

void levels_step_up(ResolutionLevels& l, double now, double load) {
    step(l, now, load, l.level + 1, 0);
    l.entered_at[l.level] = now;
    l.ups++;
    l.last_reason = "headroom";
}

void levels_step_down(ResolutionLevels& l, double now, double load, int to, double backpressure) {
    const LevelParams& p = l.params;
    if (now - l.entered_at[l.level] < p.relapse_window_s) {
        double& block = l.relapse_block[l.level];
        l.up_blocked_until[l.level] = now + block;
        block = std::min(2 * block, p.relapse_block_max_s);
        l.relapses++;
    }
    l.entered_at[l.level] = LONG_AGO;
    step(l, now, load, to, backpressure);
    l.last_down = now;
    l.downs++;
}

bool levels_undo(ResolutionLevels& l, double now, int to, const char* reason) {
    const int target = std::clamp(to, l.floor, l.ceiling);
    l.up_credit = 0;
    if (target == l.level) return false;
    l.level = target;
    l.undos++;
    l.last_step = now;
    l.last_reason = reason;
    return true;
}

// --- What steps did ---

bool levels_probe_is_due(ResolutionLevels& l) {
    constexpr int WINDOWS = 2; // the first window still contains frames from before the step
    if (!l.probe.open || ++l.probe.windows < WINDOWS) return false;
    l.probe.open = false;
    return true;
}

bool levels_probe_failed(const ResolutionLevels& l, double load) {
    const LevelProbe& p = l.probe;
    const double expected = p.load_before - p.load_predicted;
    return p.after < p.before && expected > 0 && p.load_before - load < l.params.bound_ratio * expected;
}

void levels_learn_share(ResolutionLevels& l, double load) {
    constexpr double TOO_LITTLE_TO_TELL = 0.05;
    const LevelProbe& p = l.probe;
    if (p.load_before <= TOO_LITTLE_TO_TELL || p.before == p.after) return;
    const double share = (load / p.load_before - 1) / (squared(p.after) / squared(p.before) - 1);
    l.scaled_share += (std::clamp(share, 0.1, 0.95) - l.scaled_share) * l.params.share_rate;
}

void levels_block_down(ResolutionLevels& l, double now) {
    const LevelParams& p = l.params;
    if (now - l.unbound_at > p.unbound_reset_s) l.unbound_block = p.unbound_block_s;
    l.unbound_at = now;
    l.down_blocked_until = now + l.unbound_block;
    l.unbound_block = std::min(2 * l.unbound_block, p.unbound_block_max_s);
}

void levels_forget_relapse(ResolutionLevels& l, double now) {
    if (now - l.entered_at[l.level] < l.params.relapse_forget_s) return;
    l.entered_at[l.level] = LONG_AGO;
    l.relapse_block[l.level] = l.params.relapse_block_s;
}

void levels_earn_credit(ResolutionLevels& l, double load, double up_load, double seconds) {
    const bool fits = levels_predict(l, load, l.level, l.level + 1) <= up_load;
    l.up_credit = fits ? l.up_credit + seconds : 0;
}
