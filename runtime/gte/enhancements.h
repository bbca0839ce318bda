// Geometry engine: functions with which the host changes the guest's view, or gets information from the engine. If none of them
// is used, the engine gives exactly the console's results.
#pragma once

#include "runtime/include/plugin_pictures.h"
#include "runtime/include/plugin_widescreen.h"

#include <cstddef>

// --- Wider screens and other views ---

// Moves positions towards the middle, so that a picture of this shape shows more at its sides. 4:3 changes nothing.
void gte_set_display_aspect(int num, int den);
// Reports every projection to the widescreen engine.
void gte_watch_scenes(int on);
void gte_suppress_widening(bool on);
// While suppression is on, vertices beyond this depth aren't moved.
void gte_ws_set_far_threshold(int depth);
int gte_ws_get_far_threshold();
// Returns statistics of the depths since the last call.
void gte_ws_get_sz_stats(i32* min, i32* max, i32* count, i32* far);
// Stretches the backdrop dome instead of leaving it in place, for pictures that are wider than the console's.
void gte_ws_set_dome_expand(int on, int num, int den);
void gte_ws_configure_dome_sites(const u32* sites, int count);
// Records which callers project distant vertices: how often, and the largest depth.
void gte_dome_probe(int on, int threshold);
int gte_dome_probe_dump(u32* sites, u32* counts, i32* depths, int max);

static_assert(sizeof(GteRenderPose) == 176);
void gte_render_pose_set(const GteRenderPose* pose);
void gte_render_pose_get(GteRenderPose* out);
void gte_render_view_set(const GteRenderView* view);
void gte_render_view_get(GteRenderView* out);

// --- Precise positions by their place on the screen: a second source in addition to runtime/precision ---

void gte_geometry_correction_set(int on);
int gte_geometry_correction_enabled();
u32 gte_geometry_correction_hits();
void gte_geometry_correction_stats(u32* lookups, u32* hits, u32* generation_misses, u32* ambiguous_misses);
int gte_geometry_correction_lookup(u32 sxy, i32* x, i32* y);
// Looks up a position without counting it in the statistics.
int gte_geometry_correction_lookup_probe(u32 sxy, i32* x, i32* y);
int gte_precision_load_word(u32 address, u32 value, i32* x, i32* y, u16* depth);

// --- When the guest's history changes, or code runs whose effects will be undone ---

void gte_precision_timeline_invalidate();
void gte_precision_speculative_begin();
void gte_precision_speculative_end();
// Begins a checkpoint, and returns how many others are already open.
int gte_precision_checkpoint_begin();
void gte_precision_checkpoint_rollback();
// Call before guest code runs again for comparison. The engine then computes, but records nothing. Returns 0 if this mode is
// already on.
int gte_replay_side_effects_begin();
u32 gte_replay_side_effects_end();

// --- Which way a triangle faces, determined more precisely ---

int gte_nclip_exact_sign(i32 native, u32 site);
int gte_nclip_native_wide_sign(i32 native, i32* out_sign);
int gte_nclip_native_wide_previous_sign(i32 native, i32* out_sign);
int gte_nclip_zero_positive(i32 native, u32 site);
void gte_nclip_exact_set_enabled(int on);
int gte_nclip_exact_enabled();

struct GteNclipCount {
    u32 key; // address of the guest instruction; for gte_nclip_func_stats, of the latest store before it
    u32 total, second, third, frame;
};
void gte_nclip_precise_stats(u64* hits, u64* fallbacks, u64* disagreements);
int gte_nclip_func_stats(GteNclipCount* out, int max);
int gte_nclip_site_stats(GteNclipCount* out, int max);
void gte_nclip_stats_reset();

// --- Where objects are in the guest's world, for pictures generated between two frames ---

struct GteSourceRecord {
    u32 id, hash, key; // `key` is the address of the code that projected the vertex
    i32 x, y, z;
    i32 plane;
};
void gte_fg_source_set(int on);
int gte_fg_source_enabled();
constexpr int GTE_SOURCES_AT_PLACE = 4;
int gte_fg_source_lookup(u32 sxy, GteSourceRecord (&out)[GTE_SOURCES_AT_PLACE]);
