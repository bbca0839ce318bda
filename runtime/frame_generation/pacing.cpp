#include "runtime/frame_generation/pacing.h"

#include <algorithm>
#include <cmath>

double fg_plan_hz(double period, double rate) { return period <= 0 || rate <= 0 ? rate : fg_slots(period, rate) / period; }

int fg_plan(double period, double rate, double real_cost, double gen_cost, double share, int cap) {
    if (period <= 0 || rate <= 0 || cap <= 0) return 0;
    const int slots = int(std::floor(rate * period + 0.5));
    const double room = period * share - std::max(real_cost, 0.0);
    if (slots <= 1 || room <= 0) return 0;
    if (gen_cost <= 0) return room >= period * share / 3;
    return int(std::min(std::floor(room / gen_cost), double(std::min(slots - 1, cap))));
}

// --- Breaker ---

void fg_breaker_init(FgBreaker* b, double base, double max, double window) {
    *b = {FG_LONG_AGO, 0, FG_LONG_AGO, base, max, window, 0, nullptr};
}

double fg_breaker_trip(FgBreaker* b, double now, const char* reason) {
    b->trips++;
    b->reason = reason;
    if (now < b->hold_until) return b->hold_until;
    const bool soon_again = b->hold > 0 && now - b->last_end <= b->window;
    b->hold = soon_again ? std::min(2 * b->hold, b->max) : b->base;
    b->hold_until = b->last_end = now + b->hold;
    return b->hold;
}

bool fg_breaker_open(const FgBreaker* b, double now) { return now >= b->hold_until; }

// --- Cost ---

void fg_cost_init(FgCost* c, double interval_base, double interval_max) {
    *c = {};
    c->over_since = -1;
    c->interval = c->interval_base = interval_base;
    c->interval_max = interval_max;
}

void fg_cost_cold(FgCost* c, int samples) { c->cold = std::max(c->cold, samples); }

void fg_cost_add(FgCost* c, double sample, double budget) {
    if (sample <= 0) return;
    if (c->cold > 0) {
        c->cold--;
        c->skipped++;
        return;
    }
    c->samples++;
    if (c->probing) {
        c->probing = false;
        c->avg = sample;
        if (budget > 0 && sample > budget) {
            c->interval = std::min(2 * c->interval, c->interval_max);
            return;
        }
        c->interval = c->interval_base;
        c->over_since = -1;
        return;
    }
    if (c->avg > 0 && c->clamp_spikes) sample = std::min(sample, 4 * c->avg);
    c->avg = c->avg > 0 ? 0.8 * c->avg + 0.2 * sample : sample;
    if (budget <= 0 || budget >= c->avg) c->over_since = -1;
}

double fg_cost_estimate(FgCost* c, double now, double budget) {
    if (c->avg <= 0) return 0;
    if (c->probing) {
        if (now - c->probe_start < c->interval) return c->avg;
        c->probing = false; // no picture was generated during the probe
        c->over_since = now;
    }
    if (budget <= 0 || c->avg <= budget) {
        c->over_since = -1;
        return c->avg;
    }
    if (c->over_since < 0) c->over_since = now;
    if (now - c->over_since < c->interval) return c->avg;
    c->probes++;
    c->probing = true;
    c->over_since = c->probe_start = now;
    return 0;
}

// --- Ceiling ---

void fg_ceiling_init(FgCeiling* c, int max, double interval) { *c = {max, max, FG_LONG_AGO, interval}; }

void fg_ceiling_trip(FgCeiling* c, int in_use, double now) {
    if (in_use <= 0) return;
    c->cur = std::min(c->cur, std::max(in_use, 2) - 1);
    c->last = now;
}

int fg_ceiling_get(FgCeiling* c, double now) {
    while (c->cur < c->max && now - c->last >= c->interval) {
        c->cur++;
        c->last = c->last <= FG_LONG_AGO ? now : c->last + c->interval;
    }
    return c->cur;
}

// --- Pace ---

bool fg_pace_note(FgPace* p, double now, double period, double slack) {
    if (period <= 0) return false;
    const bool late = p->started && now > p->next + slack;
    const bool on_the_beat = p->started && !late && now >= p->next - period;
    p->next = period + (on_the_beat ? p->next : now);
    p->started = true;
    return late;
}
