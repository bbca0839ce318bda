// The widescreen engine: what lies behind everything, and must reach across the whole picture.
#pragma once

#include "common/types.h"

#include <cstddef>

// --- Where the game stores how far its backdrop reaches ---
int psx_ws_set_backdrop_sites(const u32* sites, int count); // 16 at most
int psx_ws_is_backdrop_site(u32 pc);
int gpu_ws_set_adaptive_backdrop_preload(int on);
int psx_ws_backdrop_preload(int unused, int unused_too); // bounds are changed in this frame
i32 psx_ws_backdrop_value(i32 value, int is_upper, i32 extent);

constexpr int BACKDROP_ADAPTIVE = -2;
extern int g_ws_bd_margin;                                 // BACKDROP_ADAPTIVE; other negative numbers: everything; else pixels
size_t psx_ws_backdrop_ring_json(char* text, size_t size); // the latest bounds, as members of an object

// --- Which primitives belong to it, while the picture chip draws them ---
// 0 no; 1 yes; 2 a textured polygon, of which only what lies beyond the console's picture is stretched.
int psx_ws_prim_in_backdrop();
int gpu_ws_background_stretch_active();
int gpu_ws_background_requires_full_composite();
void gpu_ws_set_nw_backdrop(int on);       // quads as large as the screen
void gpu_ws_set_nw_flat_backdrop(int on);  // whatever has no texture
void gpu_ws_set_nw_phase_backdrop(int on); // everything before the frame's first shaded or projected polygon
void gpu_ws_set_nw_textured_edges(int on, int percent);
int gpu_ws_nw_flat_backdrop_enabled();
// Words in which the game keeps the packets of what isn't stretched with it, like a sun. Looked up at every vertical blank.
void gpu_ws_set_nw_backdrop_keeps(const u32* addresses, int count);
void ws_find_kept_shapes();

// --- To look at a part of them: a gate that answers instead ---
struct BackdropGate {
    int mode; // 0 off, 1 to 8
    u32 lo, hi;
    u32 clut;
};
extern BackdropGate g_ws_gate;
extern u32 g_dbg_match_n, g_dbg_match_tagged; // in the last whole frame
int psx_ws_dbg_gate_frame_snapshot();         // it ends: returns the second of them
extern u32 g_bdg_src_lo, g_bdg_src_hi;        // addresses of this frame's packets
extern u32 g_bdg_asked, g_bdg_applied;        // primitives of all frames, and those that were backdrop
