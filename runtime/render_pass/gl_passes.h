// Render passes on the OpenGL renderer. VRAM is saved before a pass and restored after it. What the pass has drawn becomes a
// picture that is shown between two of the guest's.
//
// All pictures for the time between two frames form a set. There are three sets, which take turns: a set is filled while the
// guest draws a frame, and shown once the guest shows that frame.
#pragma once

#include "common/types.h"

// --- Whether they can run: 0, or why not (RenderPassStatus in render_pass.h) ---
int gl_renderer_pass_unavailable();
int gl_renderer_pass_ready();
int gl_renderer_pass_force_refuse(int on); // for testing; PSX_RENDER_PASS_REFUSE=1 does the same

// --- One pass ---
struct PassBeginDiag {
    const char* reason; // why the pass was refused, or null if it wasn't
    int status;
    int capture_w, capture_h; // in pixels
};
// Begins a pass. Saves this rectangle of VRAM, so that the pass can draw into it. Other parts of VRAM are saved before they are
// first written. Returns 0 if the pass is refused.
//
// If `opens` is 1, the pass begins a new set for `period` guest frames. `restored` is 1 if the guest hasn't run since the last
// pass ended.
int gl_renderer_pass_begin(int x, int y, int w, int h, int opens, u32 period, int restored);
void gl_renderer_pass_end(u32 phase, int ok); // the picture is only kept if `ok` is 1
void gl_renderer_pass_begin_diag(PassBeginDiag* out);
u32 gl_renderer_pass_leaks(); // number of writes to VRAM that were refused so far

// --- One player's own view, while playing over the net: the surfaces keep it until the guest draws there again ---
int gl_renderer_local_view_unavailable();
int gl_renderer_local_view_begin(int x, int y, int w, int h);
// Keeps the view if `ok` is 1. Returns 1 if the view was kept.
int gl_renderer_local_view_end(int ok);

// Chooses when new sets are shown. 1: once the guest displays its other buffer. 0: once the guest displays the buffer that the
// passes drew into.
int gl_renderer_pass_set_flip_shown(int on);

// --- Planning ---
u32 gl_renderer_pass_plan(u32 period, u32 offset, u32* phases, u32 capacity, u32* candidates);
void gl_renderer_pass_note_cost(u64 ns); // call with the duration of a whole pass
struct RenderPassPlanDiag {
    u64 plans, starved; // `starved` counts plans without time for any picture
    double idle_ms, present_ms, pass_ms, present_cost_ms, slack_ms, span_ms, cost_ms,
        budget_ms; // values of the last plan
    int candidates, planned;
};
void gl_renderer_pass_plan_diag(RenderPassPlanDiag* out);

// --- Showing ---
void gl_renderer_pass_service_presents(); // shows pictures that became due during a pass
struct PassCounts {
    u64 promotions, presents, blends, expired, unmatched, early, cost_us;
    u32 frames; // number of pictures in the set that is shown
    u64 late, rewarms;
    u64 journaled, backups_reused;
};
void gl_renderer_pass_diag(PassCounts* out);
u32 gl_renderer_pass_image_textures(u64* bytes);
int gl_renderer_pass_dump_arm(const char* folder, int sets); // writes the next sets as PNG files
