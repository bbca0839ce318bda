#include "runtime/render_pass/phases.h"

#include <algorithm>
#include <cmath>

// --- The plan ---

static bool is_positive(double value) { return std::isfinite(value) && value > 0; }

// Finds the moments at which the display shows a picture. They are positions in the span, from 0 to 1.
static u32 find_candidates(const RenderPassPlanInput& in, double positions[], u32 most) {
    constexpr double TOO_EARLY = 1.0 / 64; // before this, the guest's own frame is close enough
    double due = in.first_present;
    if (in.span_start >= due) due += (std::floor((in.span_start - due) / in.present_period) + 1) * in.present_period;
    u32 count = 0;
    for (; count < most; due += in.present_period) {
        const double position = (due - in.span_start) / in.span_length;
        if (position >= 1) break;
        if (position >= TOO_EARLY) positions[count++] = position;
    }
    return count;
}

static u32 affordable(const RenderPassPlanInput& in, u32 wanted) {
    if (in.budget < 0) return wanted;
    if (in.pass_cost <= 0) return in.budget > 0 ? 1 : 0; // draws one picture to learn what it costs
    return u32(std::min(std::floor(in.budget / in.pass_cost), double(wanted)));
}

u32 render_pass_plan_phases(const RenderPassPlanInput* in, u32* phases, u32* candidates) {
    constexpr u32 MOST_CANDIDATES = 64;
    if (candidates) *candidates = 0;
    if (!in || !phases || !in->phase_cap || !is_positive(in->span_length) || !is_positive(in->present_period) ||
        !std::isfinite(in->first_present) || !std::isfinite(in->span_start))
        return 0;
    double positions[MOST_CANDIDATES];
    const u32 count = find_candidates(*in, positions, MOST_CANDIDATES);
    if (candidates) *candidates = count;
    const u32 allowed = affordable(*in, std::min({count, MOST_PHASES, in->phase_cap}));
    for (u32 i = 0; i < allowed; i++) {
        const u32 chosen = std::min(u32((i + 0.5) * count / allowed), count - 1); // spread over the span
        phases[i] = u32(std::clamp(std::floor(65536 * positions[chosen] + 0.5), 1.0, 65535.0));
    }
    return allowed;
}

// --- Choosing what to show ---

bool render_pass_gen_select_mode(const u32* phases, u32 count, double pos, bool hold, u32* lo, u32* hi, float* t) {
    constexpr double LATEST = 4, SAME = 1.0 / 256;
    if (!phases || !count || !(pos <= LATEST)) return false;
    const double wanted = pos * 65536;
    u32 n = 0;
    while (n + 1 < count && phases[n + 1] <= wanted) n++;
    *lo = *hi = n;
    *t = 0;
    if (hold || n + 1 == count || wanted <= phases[n]) return true;
    const double part = (wanted - phases[n]) / (phases[n + 1] - phases[n]);
    if (part <= SAME) return true;
    *hi = n + 1;
    if (part >= 1 - SAME)
        *lo = n + 1;
    else
        *t = float(part);
    return true;
}

int render_pass_generation_oldest(u32 mask, const u64* serials, u32 count) {
    int oldest = -1;
    for (u32 i = 0; i < std::min(count, 32u); i++)
        if ((mask >> i & 1) && (oldest < 0 || serials[i] < serials[oldest])) oldest = int(i);
    return oldest;
}

int render_pass_generation_write(int current, u32 busy_mask, const u64* serials, u32 count) {
    u32 others = 0;
    for (u32 i = 0; i < std::min(count, 32u); i++) {
        if (int(i) == current) continue;
        if (!(busy_mask >> i & 1)) return int(i);
        others |= 1u << i;
    }
    return render_pass_generation_oldest(others, serials, count);
}

// --- Costs ---

double render_pass_ema(double average, double sample) {
    if (!std::isfinite(sample) || sample < 0) return average;
    return average > 0 ? 0.75 * average + 0.25 * sample : sample;
}

static bool is_warm(const RenderPassCost& cost) { return cost.count == 3; }

// Postpones the next new estimate, unless the estimate that was just made is much lower than the old one.
static void note_rewarmed(RenderPassCost& cost) {
    constexpr u32 FIRST = 60, RAREST = 960;
    if (cost.before <= 0) return;
    if (cost.estimate <= 0.75 * cost.before)
        cost.rewarm_after = 0;
    else
        cost.rewarm_after = cost.rewarm_after ? std::min(2 * cost.rewarm_after, RAREST) : FIRST;
    cost.before = 0;
}

void render_pass_cost_add(RenderPassCost* cost, double ticks, bool unfair) {
    constexpr u32 MOST_SKIPPED = 8;
    if (!cost || !std::isfinite(ticks) || ticks < 0) return;
    if (unfair && cost->skipped < MOST_SKIPPED) {
        cost->skipped++;
        return;
    }
    cost->skipped = 0;
    if (is_warm(*cost)) {
        cost->estimate = render_pass_ema(cost->estimate, ticks);
        return;
    }
    double* s = cost->samples;
    s[cost->count++] = ticks;
    if (!is_warm(*cost)) return;
    cost->estimate = std::max(std::min(s[0], s[1]), std::min(std::max(s[0], s[1]), s[2]));
    cost->plans = 0;
    note_rewarmed(*cost);
}

double render_pass_cost_estimate(const RenderPassCost* cost) { return cost && is_warm(*cost) ? cost->estimate : 0; }

bool render_pass_cost_note_plan(RenderPassCost* cost) {
    constexpr u32 USUAL = 30;
    if (!cost || !is_warm(*cost) || ++cost->plans < (cost->rewarm_after ? cost->rewarm_after : USUAL)) return false;
    cost->before = cost->estimate;
    cost->count = cost->skipped = cost->plans = 0;
    return true;
}

double render_pass_budget(double slack, double pass, double span, double share) {
    if (!(span > 0) || !(share > 0)) return 0;
    return std::min(span, (std::max(pass, 0.0) + std::max(slack, 0.0)) * std::min(share, 1.0));
}
