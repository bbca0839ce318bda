// A render pass runs a piece of the guest's own drawing code a second time, to draw a picture that the console never drew.
// Afterwards the whole machine is restored, so the guest can't tell that it happened.
//
// Mods use render passes through runtime/include/plugin_pictures.h.
#pragma once

#include "runtime/include/plugin_pictures.h"

enum RenderPassKind { PASS_PICTURE, PASS_EYE, PASS_LOCAL_VIEW };
int transaction_status(int kind);
void render_pass_allow_netplay(bool on); // allows render passes in netplay, until the session ends

// Runs a render pass. Returns 1 if its picture was taken.
i32 render_transaction(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback callback, void* user);
// Runs a render pass for one player's own view of a game that is played over the net. The view replaces the guest's picture.
// Returns 1 if the view was taken.
i32 render_local_view(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback callback, void* user);
bool render_local_view_runs();

// Chooses the phases of the next pictures, and returns how many there is time for in the next `period` guest frames.
u32 render_pass_choose_phases(u32 period, u32 offset, u32* phases, u32 capacity);
// Called by render_pass_choose_phases(). The passes that follow belong together.
void render_pass_note_plan(u32 period, u32 phases, u32 candidates);
// If `on` is true, pictures are shown once the guest displays its other buffer, instead of the buffer that the passes drew
// into.
void render_pass_set_flip_shown(bool on);

// Ends the pass if the guest is about to switch to another thread or to leave for good. Called by the run loop and by threads;
// does nothing outside a pass.
void render_pass_before_escape();

void render_pass_reset_session();

// --- What happened ---
struct RenderPassAttempt {
    const char* reason; // why there was no picture, or null if nothing has failed yet
    int status;
    RenderPassRequest request;
    u64 cycle;
    u64 number, plan; // counted from 1
};
// Counts since the session began.
struct RenderPassStats {
    u64 plans, phases, candidates, empty_plans;
    u64 attempts, bad_arguments, refused, not_begun, no_checkpoint;
    u64 local_attempts, local_views;
    u64 commits, declined, faults, overruns, vram_leaks, refused_reads;
    u64 verified, mismatches;
    u64 spans_run, spans_failed;
    RenderPassAttempt last_failure;
    const char* last_abort; // see checkpoint_describe_abort()
    u64 last_cycles;        // guest cycles that the last pass took
    double last_ms, average_ms;
    double checkpoint_ms, run_ms, end_ms, restore_ms; // averages
    bool disabled;
};
void render_pass_get_stats(RenderPassStats* out);
void render_pass_count_span(bool good);
// Returns 1 if PSX_RENDER_PASS_VERIFY=1 is set. The machine is then compared with its state before each pass.
int render_pass_verification_enabled();
