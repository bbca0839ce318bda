// The backdrops of the widescreen engine. A backdrop is drawn behind everything else, and has to fill the whole picture.
#pragma once

#include "common/types.h"

#include <cstddef>

// --- Sites: instructions that store how far the backdrop reaches ---
int psx_ws_set_backdrop_sites(const u32* sites, int count); // at most 16 sites
int psx_ws_is_backdrop_site(u32 pc);
int gpu_ws_set_adaptive_backdrop_preload(int on);
int psx_ws_backdrop_preload(int unused, int unused_too); // returns 1 if bounds are moved in this frame
i32 psx_ws_backdrop_value(i32 value, int is_upper, i32 extent);

constexpr int BACKDROP_ADAPTIVE = -2;
// Number of pixels by which bounds are moved outward. BACKDROP_ADAPTIVE moves them in proportion to the margin. Other negative
// numbers remove the limit.
extern int g_ws_bd_margin;
size_t psx_ws_backdrop_ring_json(char* text, size_t size); // writes the latest bounds as members of an object

// --- Whether the primitive being drawn belongs to the backdrop ---
// Returns 1 if the primitive belongs to the backdrop, and 0 if it doesn't. Returns 2 for a textured polygon of which only the
// part outside the console's picture is stretched.
int psx_ws_prim_in_backdrop();
int gpu_ws_background_stretch_active();
int gpu_ws_background_requires_full_composite();
void gpu_ws_set_nw_backdrop(int on);      // treats quads that are as large as the screen as backdrop
void gpu_ws_set_nw_flat_backdrop(int on); // treats everything without a texture as backdrop
// Treats everything before the frame's first shaded or projected polygon as backdrop.
void gpu_ws_set_nw_phase_backdrop(int on);
void gpu_ws_set_nw_textured_edges(int on, int percent);
int gpu_ws_nw_flat_backdrop_enabled();
// Sets the addresses of pointers to packets that must not be stretched with the backdrop, such as a sun. The pointers are read
// at each vertical blank.
void gpu_ws_set_nw_backdrop_keeps(const u32* addresses, int count);
void ws_find_kept_shapes();

// --- For debugging: a filter that decides instead of the rules above ---
struct BackdropGate {
    int mode; // 0 turns the filter off; otherwise 1 to 8
    u32 lo, hi;
    u32 clut;
};
extern BackdropGate g_ws_gate;
// Number of primitives that matched g_ws_gate in the last whole frame, and how many of them were tagged.
extern u32 g_dbg_match_n, g_dbg_match_tagged;
int psx_ws_dbg_gate_frame_snapshot();     // call when a frame ends; returns g_dbg_match_tagged
extern u32 g_bdg_src_lo, g_bdg_src_hi;    // lowest and highest address of this frame's packets
extern u32 g_bdg_asked, g_bdg_applied;    // number of primitives in the last whole frame, and how many were backdrop
void ws_count_backdrop(bool is_backdrop); // call for each primitive
