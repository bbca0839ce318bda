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
    double budget;                        // for all of them; below 0: unlimited
    u32 phase_cap;                        // pictures there is room for
};
// Writes up to MOST_PHASES phases in ascending order and returns how many. `candidates` (may be null): how many
// pictures the display will show in that time.
u32 render_pass_plan_phases(const RenderPassPlanInput* in, u32* phases, u32* candidates);

// --- Which to show at a moment of the span, 1 being its end ---
// Selects the two pictures around that moment, and how far it is from the first to the second. `hold`: only the first. Returns
// false if the span is long over.
bool render_pass_gen_select_mode(const u32* phases, u32 count, double pos, bool hold, u32* lo, u32* hi, float* t);

// --- Sets of pictures are used in turn ---
int render_pass_generation_oldest(u32 mask, const u64* serials, u32 count); // the oldest in the mask; -1: the mask is empty
// Returns the set to fill next: never the one that is shown, and one in use only if all the others are.
int render_pass_generation_write(int current, u32 busy_mask, const u64* serials, u32 count);

// --- What a picture costs ---
struct RenderPassCost {
    double estimate; // ticks
    double samples[3];
    u32 count;        // of samples; the estimate is valid from 3 on
    u32 skipped;      // samples, in a row
    u32 plans;        // since the estimate was made
    u32 rewarm_after; // plans until the next estimate; 0: the default
    double before;    // the old estimate while a new one is made; 0: none
};
// `unfair`: the pass had to allocate textures first. Such samples are skipped, unless there are too many in a row.
void render_pass_cost_add(RenderPassCost* cost, double ticks, bool unfair);
double render_pass_cost_estimate(const RenderPassCost* cost); // 0: unknown
// Call for each plan. Returns true if the estimate is too old, and a new one is needed.
bool render_pass_cost_note_plan(RenderPassCost* cost);

double render_pass_ema(double average, double sample);
// Returns the time for a span's pictures: `share` of `pass` + `slack`, the time that the last ones took and what was left over.
double render_pass_budget(double slack, double pass, double span, double share);
