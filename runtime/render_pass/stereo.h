// Stereo pairs: the guest's frame is drawn once for each eye, in two render passes of the same moment. If pairs take too long,
// some are left out, so that the game keeps its speed.
//
// Mods use them through runtime/include/plugin_pictures.h.
#pragma once

#include "runtime/gte/enhancements.h"
#include "runtime/render_pass/render_pass.h"

// Draws a pair for the window. Returns 1 on success.
i32 render_stereo_pair(CPUState* ctx, const RenderStereoRequest* request, RenderEyeCallback draw, void* user);
// Writes both pictures to memory instead, the left one above the right one, in RGBA: w * h * 8 bytes. Returns 1 on success.
i32 render_stereo_capture(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback draw, void* left_user,
                          void* right_user, void* to, u32 to_bytes);
int render_stereo_status(); // RenderPassStatus
// 1: the window shows pairs side by side, 0: the guest's pictures. Returns 0 for anything else.
int render_stereo_set_presentation(u32 mode);

void render_stereo_reset_budget();             // forgets what pairs cost, and a mod's budget
double render_stereo_set_budget_ms(double ms); // returns the new budget; 0: it is derived from the period
void render_stereo_reset_session();

// --- What happened ---
enum StereoBudgetSource : u32 { STEREO_BUDGET_PERIOD, STEREO_BUDGET_MOD, STEREO_BUDGET_ENVIRONMENT };
struct RenderStereoStats { // numbers since the session began
    u64 attempts, pairs, refused, failed, sheds;
    u64 last_pair, last_cycle;        // the attempt that was published last
    u64 eye_cycles[2], eye_hashes[2]; // as the eyes' passes began; hashes with PSX_RENDER_PASS_VERIFY=1
    GteRenderView eye_views[2];
    double last_ms, average_ms;
    i32 eye;             // being drawn; -1: none
    const char* failure; // of the last attempt; null: none
    struct {
        u64 attempt, last_pair;
        i32 eye;
        const char* reason;
    } last_failure;
    u32 streak, longest_streak, streak_ms; // pairs left out in a row
    u64 undelivered, budget_resets;
    double budget_ms;
    StereoBudgetSource budget_source;
    bool shedding;
    u64 pair_age_ms;
    u64 checkpoints, checkpoints_reused, checkpoint_bytes; // of the machine, for the eyes
};
void render_stereo_get_stats(RenderStereoStats* out);
