// When pictures between two of the guest's frames are worth drawing, and which of those that were drawn to show. Plain
// arithmetic on the ticks of any one clock.
//
// A phase is a place within the time between two frames: 1 to 65535 of 65536.
#pragma once

#include "common/types.h"

constexpr u32 MOST_PHASES = 16;

struct RenderPassPlanInput {
    double first_present, present_period; // when the display shows its next picture, and how often
    double span_start, span_length;       // the time to fill
    double pass_cost;                     // of one picture; 0: unknown
    double budget;                        // for all of them; below 0: as much as they take
    u32 phase_cap;                        // pictures there is room for
};
// Writes up to MOST_PHASES phases in ascending order and returns how many. `candidates` (may be null): how many
// pictures the display will show in that time.
u32 render_pass_plan_phases(const RenderPassPlanInput* in, u32* phases, u32* candidates);

// --- Which to show at a moment of the span, 1 being its end ---
// The two around it, and how far from the first to the second. False: there is none for it, the span is long over.
// `hold`: the first alone.
bool render_pass_gen_select_mode(const u32* phases, u32 count, double pos, bool hold, u32* lo, u32* hi, float* t);

// --- Sets of pictures are used in turn ---
int render_pass_generation_oldest(u32 mask, const u64* serials, u32 count); // of those in the mask; -1: none
// The one to fill next: not the one that is shown, and one in use only if all are.
int render_pass_generation_write(int current, u32 busy_mask, const u64* serials, u32 count);

// --- What a picture costs ---
struct RenderPassCost {
    double estimate; // ticks
    double samples[3];
    u32 count;        // of them; the estimate holds from 3 on
    u32 skipped;      // in a row
    u32 plans;        // since then
    u32 rewarm_after; // plans; 0: the usual number
    double before;    // the estimate that is being checked again; 0: none
};
// `unfair`: it had to make its textures first. That is forgiven some times in a row.
void render_pass_cost_add(RenderPassCost* cost, double ticks, bool unfair);
double render_pass_cost_estimate(const RenderPassCost* cost); // 0: unknown
// For each plan. True: the estimate is old and has to be found anew.
bool render_pass_cost_note_plan(RenderPassCost* cost);

double render_pass_ema(double average, double sample);
// For the pictures of a span: a share of the time that the last ones took and of what was left over.
double render_pass_budget(double slack, double pass, double span, double share);
