// Draws stereo pairs. The guest's frame is drawn once for each eye, in two render passes of the same moment. If pairs take too
// long, some are left out, so that the game keeps its speed.
//
// Mods use this through runtime/include/plugin_pictures.h.
#pragma once

#include "runtime/gte/enhancements.h"
#include "runtime/render_pass/render_pass.h"

// Draws a pair for the window. Returns 1 on success.
i32 render_stereo_pair(CPUState* ctx, const RenderStereoRequest* request, RenderEyeCallback draw, void* user);
// Draws a pair and writes it to memory instead, the left picture above the right one. This takes w * h * 8 bytes of RGBA.
// Returns 1 on success.
i32 render_stereo_capture(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback draw, void* left_user,
                          void* right_user, void* to, u32 to_bytes);
int render_stereo_status(); // returns a RenderPassStatus
// Chooses what the window shows. 1: pairs side by side. 0: the guest's pictures. Returns 0 if `mode` is anything else.
int render_stereo_set_presentation(u32 mode);

void render_stereo_reset_budget();             // forgets what pairs cost, and the budget that a mod has set
double render_stereo_set_budget_ms(double ms); // returns the new budget, or 0 if it is derived from the period
void render_stereo_reset_session();

// --- What happened ---
enum StereoBudgetSource : u32 { STEREO_BUDGET_PERIOD, STEREO_BUDGET_MOD, STEREO_BUDGET_ENVIRONMENT };
// Counts since the session began.
struct RenderStereoStats {
    u64 attempts, pairs, refused, failed, sheds;
    u64 last_pair, last_cycle; // number of the last published attempt, and its guest cycle
    // Guest cycle and hash of the machine at the beginning of each eye's pass. The hashes are only computed with
    // PSX_RENDER_PASS_VERIFY=1.
    u64 eye_cycles[2], eye_hashes[2];
    GteRenderView eye_views[2];
    double last_ms, average_ms;
    i32 eye;             // the eye that is being drawn or has failed, or -1
    const char* failure; // why the last attempt failed, or null if it didn't
    struct {
        u64 attempt, last_pair;
        i32 eye;
        const char* reason;
    } last_failure;
    u32 streak, longest_streak, streak_ms; // number of pairs left out in a row, and for how long
    u64 undelivered, budget_resets;
    double budget_ms;
    StereoBudgetSource budget_source;
    bool shedding;
    u64 pair_age_ms;
    u64 checkpoints, checkpoints_reused, checkpoint_bytes; // copies of the machine that were made for the eyes
};
void render_stereo_get_stats(RenderStereoStats* out);
