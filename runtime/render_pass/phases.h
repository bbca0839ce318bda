// Decides when pictures between two of the guest's frames are worth drawing, and which of the drawn pictures to show. This is
// plain arithmetic. Times are in ticks of any one clock.
//
// A phase is a position between two frames, in 65536ths: 1 to 65535.
#pragma once

#include "common/types.h"

constexpr u32 MOST_PHASES = 16;

struct RenderPassPlanInput {
    double first_present, present_period; // when the display shows its next picture, and the time between its pictures
    double span_start, span_length;       // the time to fill with pictures
    double pass_cost;                     // cost of one picture, or 0 if it is unknown
    double budget;                        // time for all pictures, or a negative number if there is no limit
    u32 phase_cap;                        // number of pictures that there is room for
};
// Writes up to MOST_PHASES phases in ascending order, and returns their number. Sets `candidates`, which may be null, to the
// number of pictures that the display will show in that time.
u32 render_pass_plan_phases(const RenderPassPlanInput* in, u32* phases, u32* candidates);

// --- Choosing which pictures to show ---
// Selects the two pictures around the moment `pos` of the span, which is 0 at the beginning and 1 at the end. Also returns how
// far the moment is from the first picture to the second. If `hold` is true, only the first picture is selected. Returns false
// if the span ended long ago.
bool render_pass_gen_select_mode(const u32* phases, u32 count, double pos, bool hold, u32* lo, u32* hi, float* t);

// --- Choosing a set of pictures ---
// Returns the oldest set in the mask, or -1 if the mask is empty.
int render_pass_generation_oldest(u32 mask, const u64* serials, u32 count);
// Returns the set to fill next. This is never the set that is shown, and only a set in use if all the others are in use, too.
int render_pass_generation_write(int current, u32 busy_mask, const u64* serials, u32 count);

// --- What a picture costs ---
struct RenderPassCost {
    double estimate; // in ticks
    double samples[3];
    u32 count;        // number of samples; the estimate is valid from 3 on
    u32 skipped;      // number of samples skipped in a row
    u32 plans;        // number of plans since the estimate was made
    u32 rewarm_after; // number of plans until the next estimate; 0 means the default
    double before;    // the old estimate while a new one is made, otherwise 0
};
// Adds the cost of a pass. `unfair` is true if the pass had to allocate textures first. Such samples are skipped, unless there
// are too many in a row.
void render_pass_cost_add(RenderPassCost* cost, double ticks, bool unfair);
double render_pass_cost_estimate(const RenderPassCost* cost); // returns 0 if the cost is unknown
// Must be called for each plan. Returns true if the estimate is too old, so that a new one is needed.
bool render_pass_cost_note_plan(RenderPassCost* cost);

double render_pass_ema(double average, double sample);
// Returns the time available for a span's pictures. This is a share of the time that the last pictures took (`pass`) plus the
// time that was left over (`slack`), and at most the whole span.
double render_pass_budget(double slack, double pass, double span, double share);
