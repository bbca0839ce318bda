// Render passes for plugins: drawing a picture that lies between two of the guest's frames.
//
// A plugin hooks the guest function that draws a frame. Once that is done, it has the function run again for each
// picture that the display will show before the next frame, with the camera or the objects moved on:
//
//     psx_mod_render_pass_frame(cpu, &request, draw, user);
//
// `draw` runs guest code on `cpu`, and nothing that it does lasts. On the emulation thread, from a hook; 0 means
// refused.
#pragma once

#include "runtime/gte/enhancements.h"
#include "runtime/render_pass/stereo.h"

// --- Start-up: a plugin asks for such pictures, as many a second as its option says; "display" or none: all it can
// show. `flip_shown`: 1 when the function draws into the display buffer that is shown next, 0 for the one that is
// shown ---
int psx_mod_activate_render_pass_rate(const char* package, const char* feature, const char* option,
                                      u32 flip_shown);
int psx_mod_set_render_pass_flip(u32 flip_shown);

// --- For each of the guest's frames ---
struct RenderPassFrameRequest {
    u32 size;       // of this record
    u32 period;     // guest frames until the next picture of the guest: 1 to 8
    u32 offset;     // and until this one is shown: 0 to 8
    u16 x, y, w, h; // VRAM that is drawn to
};
// Returns how many pictures there are now.
u32 psx_mod_render_pass_frame(CPUState* cpu, const RenderPassFrameRequest* request, RenderPassCallback draw,
                              void* user);

// The same step by step: which phases are worth a picture, and one picture.
u32 psx_mod_render_pass_plan(u32 period, u32 offset, u32* phases, u32 capacity);
i32 psx_mod_render_pass(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user);

// One player's own view of a game that is shared over the net. No session layer brings such views yet: refused.
i32 psx_mod_render_local_view(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw,
                              void* user);
int psx_mod_local_view_scope(); // 1 while `draw` of such a view runs
// Passes run while a game is played over the net, too.
int psx_mod_set_render_pass_netplay(i32 on);

// --- The picture for two eyes, side by side: `draw` runs for each. It moves the camera by half their distance ---
i32 psx_mod_render_stereo(CPUState* cpu, const RenderStereoRequest* request, RenderEyeCallback draw, void* user);
int psx_mod_set_stereo_presentation(u32 on); // until then pairs are drawn, but not shown
// Both pictures go to memory instead (runtime/render_pass/stereo.h).
i32 psx_mod_render_capture_rgba_pair(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw,
                                     void* left_user, void* right_user, void* to, u32 to_bytes);
// Pairs that take longer are left out. 0: what the period allows.
double psx_mod_stereo_set_budget_ms(double ms);
void psx_mod_stereo_reset_budget();

// --- While `draw` runs ---
// The camera moves: everything that the guest projects is seen from elsewhere. A pose that can't be one is refused.
int psx_mod_render_view(const GteRenderPose* pose);
int psx_mod_render_view_offset(i32 x, i32 y, i32 z); // alone, in guest units
// Runs the guest's instructions from `start` until it comes to `end`.
int psx_mod_run_guest_span(CPUState* cpu, u32 start, u32 end);

// --- To see where its time goes: entries in the pass's record (runtime/render_pass/frame_trace.h, which names the stages).
// 0: there is none ---
int psx_mod_frame_trace_note(const char* text);
int psx_mod_frame_trace_stage_begin(u32 stage);
int psx_mod_frame_trace_stage_end(u32 stage);

// --- Asking: RenderPassStatus ---
int psx_mod_render_pass_status();
int psx_mod_render_local_view_status();
int psx_mod_render_stereo_status();
