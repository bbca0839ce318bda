// The widescreen engine: backdrops, which are drawn behind everything and have to fill the whole picture.
#pragma once

#include "common/types.h"

#include <cstddef>

// --- Sites: instructions that store how far the backdrop reaches ---
int psx_ws_set_backdrop_sites(const u32* sites, int count); // 16 at most
int psx_ws_is_backdrop_site(u32 pc);
int gpu_ws_set_adaptive_backdrop_preload(int on);
int psx_ws_backdrop_preload(int unused, int unused_too); // whether bounds are moved in this frame
i32 psx_ws_backdrop_value(i32 value, int is_upper, i32 extent);

constexpr int BACKDROP_ADAPTIVE = -2;
// How many pixels bounds are moved outward. BACKDROP_ADAPTIVE: in proportion to the margin; other negatives: without limit.
extern int g_ws_bd_margin;
size_t psx_ws_backdrop_ring_json(char* text, size_t size); // the latest bounds, as members of an object

// --- Whether the primitive being drawn belongs to the backdrop ---
// 0 no; 1 yes; 2 a textured polygon, of which only the part outside the console's picture is stretched.
int psx_ws_prim_in_backdrop();
int gpu_ws_background_stretch_active();
int gpu_ws_background_requires_full_composite();
void gpu_ws_set_nw_backdrop(int on);       // quads as large as the screen
void gpu_ws_set_nw_flat_backdrop(int on);  // whatever has no texture
void gpu_ws_set_nw_phase_backdrop(int on); // everything before the frame's first shaded or projected polygon
void gpu_ws_set_nw_textured_edges(int on, int percent);
int gpu_ws_nw_flat_backdrop_enabled();
// Addresses of pointers to packets that mustn't be stretched with the backdrop, such as a sun. Read at each vertical blank.
void gpu_ws_set_nw_backdrop_keeps(const u32* addresses, int count);
void ws_find_kept_shapes();

// --- For debugging: a filter that decides instead of the rules above ---
struct BackdropGate {
    int mode; // 0 off, 1 to 8
    u32 lo, hi;
    u32 clut;
};
extern BackdropGate g_ws_gate;
extern u32 g_dbg_match_n, g_dbg_match_tagged; // primitives that matched in the last whole frame; how many of them were tagged
int psx_ws_dbg_gate_frame_snapshot();         // call when a frame ends; returns g_dbg_match_tagged
extern u32 g_bdg_src_lo, g_bdg_src_hi;        // lowest and highest address of this frame's packets
extern u32 g_bdg_asked, g_bdg_applied;        // primitives in the last whole frame, and how many were backdrop
void ws_count_backdrop(bool is_backdrop);     // call for each primitive
