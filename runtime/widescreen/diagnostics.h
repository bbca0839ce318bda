// Reports the state and the decisions of the widescreen engine, for debugging.
#pragma once

#include "runtime/widescreen/cull.h"
#include "runtime/widescreen/views.h"

struct WidescreenDebug {
    u32 ratio_active, active; // whether the mode squeezes pictures, and whether this frame is squeezed
    u32 game_mode;            // 1 if there are signs of a 3D scene
    u32 present_native_43;
    i32 x_margin, activation_margin, xnum, xden, mode;
    i32 nw_extra;
    i32 view_enabled;
    WidescreenView view;
    u64 cur_frame;
    u32 host_generation;
    i32 last_tag_frame, last_3d_frame;
    // Number of vertices in the last frame, and the latest 3D frame that followed another 3D frame.
    i32 gte_verts, sust_world3d_frame;
    i32 ovh_prims, sust_ovh_frame;
    i32 auto_ui_squash, auto_ui_in_place, auto_ui_dense, hud_rank;
    u64 auto_ui_hits, auto_ui_transforms;
    AspectConeCounts cone;
    u32 queue_highwater[3];
    u64 angle_calls, angle_identity_43;
    u32 angle_max_widened, angle_max_vanilla;
    i32 backdrop_phase_match; // 1 if a flat scene keeps the picture at 4:3
    u32 backdrop_evaluations, backdrop_matches;
    u32 backdrop_frame;                              // the frame that was evaluated last
    i32 backdrop_coverage, backdrop_margin_coverage; // in percent
    i32 backdrop_left_coverage, backdrop_right_coverage;
};
void gpu_ws_get_debug(WidescreenDebug* out);

// --- A census of all primitives: a ring of two million records, allocated when it is first switched on ---
int gpu_ws_census_set(int on);
u64 gpu_ws_census_seq(); // returns the number of records written so far
// Writes the records of the frames from `first` to `last` to a file. Returns the number of records, or -1 if the file can't be
// written.
int gpu_ws_census_dump(u32 first, u32 last, const char* path);
