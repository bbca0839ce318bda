#include "runtime/resolution/render_thread_control.h"

#include <algorithm>

constexpr double ROUNDING = 1e-9;

void dynrt_init(DynrtController& c, const DynrtParams& params, int floor, int levels, int start) {
    c = {};
    c.params = params;
    levels_init(c.levels, params.levels, floor, levels, start);
    dynrt_arm_descent(c);
}

static void discard(DynrtController& c) {
    c.levels.held_windows += c.window.samples > 0;
    c.window = {};
    c.levels.up_credit = 0;
    c.levels.probe = {};
    c.over_windows = 0;
}

void dynrt_hold(DynrtController& c, double now, double seconds) {
    levels_hold(c.levels, now, seconds);
    discard(c);
}

int dynrt_force(DynrtController& c, int level) {
    discard(c);
    return levels_force(c.levels, level);
}

// --- Going down several levels at once ---

void dynrt_arm_descent(DynrtController& c) {
    c.descent_armed = c.params.descent_s > 0;
    c.descent_used = false;
    c.descent_until = 0;
}

int dynrt_descent_target(const DynrtController& c, double load, int level) {
    const auto load_at = [=](int to) { return double(to) * to * load / (double(level) * level); };
    int to = level - 1;
    while (to > c.levels.floor && load_at(to) > c.params.descent_target_load) to--;
    return std::min(std::max(to, c.levels.floor), level);
}

static void watch_descent(DynrtController& c, double now) {
    if (!c.descent_armed) return;
    if (c.descent_until <= 0) c.descent_until = now + c.params.descent_s;
    if (now > c.descent_until) c.descent_armed = false;
}

static void end_used_descent(DynrtController& c) {
    if (c.descent_used) c.descent_armed = false;
}

// --- What the last step did ---

// Checks how much the last step has saved. Returns true if the step was undone.
static bool judge_last_step(DynrtController& c, double now) {
    constexpr char TWO_STRIKES[] = "two down steps did not lower the cost: undone, down steps blocked";
    ResolutionLevels& l = c.levels;
    const LevelProbe& probe = l.probe;
    const bool relieved = probe.backpressure_before >= c.params.bp_high && c.bp_share < c.params.bp_low;
    if (relieved || !levels_probe_failed(l, c.load)) {
        if (probe.after < probe.before) c.strike_level = 0;
        levels_learn_share(l, c.load);
        return false;
    }
    c.descent_armed = false;
    if (!c.strike_level) {
        c.strike_level = probe.before;
        c.strike_at = now;
        l.last_reason = "down step removed less than predicted (one strike)";
        return false;
    }
    const int to = std::max(probe.before, c.strike_level);
    c.strike_level = 0;
    c.over_windows = 0;
    levels_block_down(l, now);
    levels_undo(l, now, to, TWO_STRIKES);
    l.last_reason = TWO_STRIKES;
    return true;
}

// --- Decisions ---

static void step_down(DynrtController& c, double now, const char* reason) {
    ResolutionLevels& l = c.levels;
    const DynrtParams& p = c.params;
    int to = l.level - 1;
    const bool is_urgent = c.load >= p.interval_load || c.over_windows >= p.over_windows;
    if (c.descent_armed && is_urgent) to = dynrt_descent_target(c, c.load, l.level);
    if (to < l.level - 1) {
        c.fast_downs++;
        reason = "fast descent (predicted from area)";
    }
    c.descent_used |= c.descent_armed;
    c.over_windows = 0;
    levels_step_down(l, now, c.load, to, c.bp_share);
    l.last_reason = reason;
}

static void relieve(DynrtController& c, double now) {
    ResolutionLevels& l = c.levels;
    const DynrtParams& p = c.params;
    const bool is_behind = c.bp_share >= p.bp_high;
    c.over = true;
    c.over_windows++;
    l.up_credit = 0;
    if (l.level <= l.floor) {
        l.last_reason = "over budget at the floor";
        return;
    }
    if (now < l.down_blocked_until) return;
    if (is_behind) return step_down(c, now, "queue full (render thread behind)");
    if (c.load >= p.interval_load) return step_down(c, now, "render cost over the interval");
    if (c.over_windows >= p.over_windows) step_down(c, now, "render cost over budget");
}

static void consider_up(DynrtController& c, double now, double seconds) {
    ResolutionLevels& l = c.levels;
    const DynrtParams& p = c.params;
    if (l.level >= l.ceiling || c.bp_share >= p.bp_low) {
        l.up_credit = 0;
        return;
    }
    levels_earn_credit(l, c.load, p.up_load, seconds);
    if (l.up_credit < p.up_credit_s - ROUNDING || now - l.last_step < p.up_spacing_s || now < l.up_blocked_until[l.level + 1])
        return;
    c.descent_armed = false;
    levels_step_up(l, now, c.load);
}

static void measure(DynrtController& c, const DynrtWindow& w) {
    const DynrtParams& p = c.params;
    const double period = w.period / w.samples, render = w.render / w.frames;
    c.load = render / period;
    c.load_without_frame_gen = (w.render - w.frame_gen) / w.frames / period;
    c.guest_hz = w.interval > 0 ? w.samples / w.interval : 0;
    c.bp_share = w.interval > 0 ? w.backpressure / w.interval : 0;
    const double interval = w.interval / w.samples;
    c.guest_bound = c.bp_share < p.bp_low && interval > p.guest_slow_factor * period && interval * p.guest_idle_factor > render;
    c.guest_bound_windows += c.guest_bound;
}

static void decide(DynrtController& c, double now, const DynrtWindow& w) {
    const DynrtParams& p = c.params;
    ResolutionLevels& l = c.levels;
    l.windows++;
    if (w.frames == 0 || w.frames < p.min_frame_ratio * w.samples) {
        c.thin_windows++;
        c.over_windows = 0;
        l.up_credit = 0;
        l.probe = {};
        return;
    }
    measure(c, w);
    watch_descent(c, now);
    const bool is_due = levels_probe_is_due(l);
    if (is_due && judge_last_step(c, now)) return;
    if (c.strike_level && now - c.strike_at > p.strike_expiry_s) c.strike_level = 0;
    levels_forget_relapse(l, now);
    if (l.probe.open) return;

    if (!c.guest_bound && (c.load >= 1 - p.budget_margin || c.bp_share >= p.bp_high)) return relieve(c, now);
    if (c.guest_bound) l.last_reason = "guest-bound (no step)";
    c.over = false;
    c.over_windows = 0;
    end_used_descent(c);
    consider_up(c, now, w.period);
}

int dynrt_sample(DynrtController& c, double now, const DynrtSample& s) {
    const DynrtParams& p = c.params;
    ResolutionLevels& l = c.levels;
    if (l.forced || s.period_s <= 0) return l.level;
    const double backpressure = std::max(s.backpressure_s, 0.0);
    if (levels_skip(l, now, (s.interval_s - backpressure) / s.period_s, s.unstable)) {
        discard(c);
        return l.level;
    }
    DynrtWindow& w = c.window;
    w.period += s.period_s;
    w.interval += s.interval_s;
    w.backpressure += backpressure;
    w.samples++;
    if (s.frames > 0 && s.render_s >= 0) {
        w.frames += s.frames;
        w.render += s.render_s;
        w.frame_gen += std::clamp(s.frame_gen_s, 0.0, s.render_s);
    }
    if (w.period < p.window_s - ROUNDING && w.interval < p.levels.window_most_s) return l.level;
    const DynrtWindow closed = w;
    w = {};
    decide(c, now, closed);
    return l.level;
}
