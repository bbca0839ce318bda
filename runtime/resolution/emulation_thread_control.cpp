#include "runtime/resolution/emulation_thread_control.h"

#include <algorithm>

constexpr double ROUNDING = 1e-9;

void dynres_init(DynresController& c, const DynresParams& params, int floor, int levels, int start) {
    c = {};
    c.params = params;
    levels_init(c.levels, params.levels, floor, levels, start);
    c.previous_load = -1;
    c.step_cost = params.step_cost_s;
}

static void discard(DynresController& c) {
    c.levels.held_windows += c.window.samples > 0;
    c.window = {};
    c.levels.up_credit = 0;
    c.levels.probe = {};
    c.up_ready = false;
    c.previous_load = -1;
}

void dynres_hold(DynresController& c, double now, double seconds) {
    levels_hold(c.levels, now, seconds);
    discard(c);
}

int dynres_force(DynresController& c, int level) {
    c.undo_to = 0;
    discard(c);
    return levels_force(c.levels, level);
}

void dynres_note_step_cost(DynresController& c, double seconds) {
    constexpr double RATE = 0.3;
    if (seconds > 0) c.step_cost += (seconds - c.step_cost) * RATE;
}

static void after_step(DynresController& c, bool up) {
    c.last_was_up = up;
    c.up_ready = false;
    c.previous_load = -1;
}

// Steps up if that is due, and if the frame has enough time left to create new surfaces. Returns true if it did.
static bool step_up(DynresController& c, double now, double idle) {
    if (!c.up_ready || c.levels.level >= c.levels.ceiling || idle < c.step_cost) return false;
    levels_step_up(c.levels, now, c.load);
    after_step(c, true);
    return true;
}

static void judge_last_step(DynresController& c, double now) {
    ResolutionLevels& l = c.levels;
    if (!levels_probe_is_due(l)) return;
    if (!levels_probe_failed(l, c.load)) return levels_learn_share(l, c.load);
    levels_block_down(l, now);
    l.last_reason = "down step did not lower the load (not resolution-bound)";
    c.undo_to = l.probe.before;
    c.undo_at = now + c.params.undo_delay_s;
}

static bool undo(DynresController& c, double now) {
    if (!c.undo_to || now < c.undo_at) return false;
    const int to = c.undo_to;
    c.undo_to = 0;
    if (!levels_undo(c.levels, now, to, "undo")) return false;
    after_step(c, true);
    return true;
}

static void step_down(DynresController& c, double now) {
    ResolutionLevels& l = c.levels;
    const DynresParams& p = c.params;
    l.up_credit = 0;
    c.up_ready = false;
    const bool too_soon = now - l.last_down < p.down_spacing_s && c.late < p.down_urgent_late;
    if (l.level <= l.floor || now < l.down_blocked_until || too_soon) return;
    int to = l.level - 1;
    while (to > l.floor && levels_predict(l, c.load, l.level, to) > p.down_target_load) to--;
    levels_step_down(l, now, c.load, to, 0);
    l.last_reason = c.late < p.busy_late_frames ? "busy for two windows" : "busy with late frames";
    after_step(c, false);
}

static void consider_up(DynresController& c, double now, double seconds) {
    ResolutionLevels& l = c.levels;
    const DynresParams& p = c.params;
    if (l.level >= l.ceiling || c.late)
        l.up_credit = 0;
    else
        levels_earn_credit(l, c.load, p.up_load, seconds);
    const double spacing = c.last_was_up ? p.up_spacing_after_up_s : p.up_spacing_after_down_s;
    c.up_ready = l.level < l.ceiling && l.up_credit >= p.up_credit_s - ROUNDING && now - l.last_step >= spacing &&
                 now >= l.up_blocked_until[l.level + 1];
}

// Evaluates a complete window, and decides whether to change the level.
static void decide(DynresController& c, double now, const DynresWindow& w) {
    const DynresParams& p = c.params;
    const double before = c.previous_load;
    c.load = w.busy / w.period;
    c.late = w.late;
    c.vblank_hz = w.interval > 0 ? w.samples / w.interval : 0;
    c.levels.windows++;
    judge_last_step(c, now);
    if (undo(c, now)) return;
    levels_forget_relapse(c.levels, now);
    c.previous_load = c.load;
    if (c.levels.probe.open || c.undo_to) return;
    const bool is_busy = c.load >= p.busy_load && c.late >= p.busy_late_frames;
    if (is_busy || (c.load > p.overload && before > p.overload))
        step_down(c, now);
    else
        consider_up(c, now, w.period);
}

int dynres_sample(DynresController& c, double now, const DynresSample& s) {
    const DynresParams& p = c.params;
    ResolutionLevels& l = c.levels;
    if (l.forced || s.period_s <= 0) return l.level;
    if (levels_skip(l, now, s.interval_s / s.period_s, s.unstable)) {
        discard(c);
        return l.level;
    }
    const double busy = std::max(s.busy_s, 0.0);
    if (step_up(c, now, s.period_s - busy)) return l.level;

    DynresWindow& w = c.window;
    w.period += s.period_s;
    w.busy += busy;
    w.interval += s.interval_s;
    w.samples++;
    w.late += s.interval_s > p.late_factor * s.period_s;
    if (w.period < p.window_s - ROUNDING && w.interval < p.levels.window_most_s) return l.level;
    const DynresWindow closed = w;
    w = {};
    decide(c, now, closed);
    return l.level;
}
