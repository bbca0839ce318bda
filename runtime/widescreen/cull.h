// Culling in the widescreen engine. A site is an instruction with which a game decides that something is off the screen. The
// title's description lists the sites, and their results are computed for the wider picture. Without a margin, the results are
// the same as on the console.
//
// Addresses may be in any segment. Lists have at most 256 sites, unless noted otherwise.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/include/plugin_widescreen.h"

#include <vector>

// --- Sites ---
enum WidescreenSiteKind : u32 {
    // Sites of these kinds are identified by their address.
    WS_SITE_SCREEN_X,         // tests whether x, often in a word's upper half, is on the screen
    WS_SITE_BIAS,             // adds the distance allowed left of the screen, before WS_SITE_RANGE
    WS_SITE_BIAS_LOWER,       // subtracts that distance, in games that do so instead
    WS_SITE_RANGE,            // tests whether the result of WS_SITE_BIAS is within the allowed range
    WS_SITE_SLTI,             // compares with the right edge
    WS_SITE_SLTI_LOWER,       // compares with the left edge
    WS_SITE_NEGSUB,           // negates a half extent, to compare with the left edge
    WS_SITE_VXRANGE,          // tests whether 16 bits are less than the width
    WS_SITE_DEPTH,            // compares with a distance, which grows with the width
    WS_SITE_PLANE_NX,         // loads x of a clipping plane's normal
    WS_SITE_XCLIP_LOAD,       // loads the farthest x that isn't clipped
    WS_SITE_CLIP_EDGE_X_LOAD, // loads the left or the right edge
    WS_SITE_BLTZ,             // branches if something is left of the screen
    WS_SITE_BGEZ,             // branches if something isn't left of the screen
    WS_SITE_BRANCH_KEEP,      // branches to skip an object; never taken in a wide picture
    // Sites of these kinds are identified by their address and instruction.
    WS_SITE_WITH_WORD,
    WS_SITE_PACKED_X = WS_SITE_WITH_WORD, // compares x and y, packed into one word
    WS_SITE_ANGLE,                        // loads half of the camera's field of view
    WS_SITE_SIGNED_X_BOUND,               // loads an edge, measured from the middle; 64 sites at most
    WS_SITE_MASKED_REJECT,                // branches if flags reject an object; `a` has the flags that count in a wide picture
    WS_SITE_KEEP,                         // a comparison; `a` is its result in a wide picture
    // Compares with an extent. `a` is 0 to scale rs, and 1 to scale rt. `b` is half of the console's extent.
    WS_SITE_SCALE,
    WS_SITE_NCLIP_ZERO, // branches if a face is seen edge-on
    WS_SITE_NCLIP,      // branches if a face is seen from behind; `a` is 1 if it tests the previous face
    WS_SITE_KINDS
};
struct WidescreenSite {
    u32 address, word = 0, a = 0, b = 0;
};
// Replaces the list of sites of this kind, and returns how many sites it now has. A list that is too long is truncated. The
// exception is WS_SITE_MASKED_REJECT: a list that is too long is refused, and -1 is returned.
int ws_set_sites(WidescreenSiteKind kind, std::vector<WidescreenSite> sites);
const WidescreenSite* ws_find_site(WidescreenSiteKind kind, u32 pc, u32 word = 0);

// --- The same, with a function for each kind. plugin_widescreen.h has the setters ---
int psx_ws_is_cull_screen_x_site(u32 pc);
int psx_ws_is_cull_bias_site(u32 pc);
int psx_ws_is_cull_slti_site(u32 pc);
int psx_ws_is_cull_range_site(u32 pc);
int psx_ws_is_cull_bias_lower_site(u32 pc);
int psx_ws_is_cull_slti_lower_site(u32 pc);
int psx_ws_is_cull_negsub_site(u32 pc);
int psx_ws_is_cull_vxrange_site(u32 pc);
int psx_ws_is_cull_depth_site(u32 pc);
int psx_ws_is_cull_plane_nx_site(u32 pc);
int psx_ws_is_cull_xclip_load_site(u32 pc);
int psx_ws_is_cull_bltz_site(u32 pc);
int psx_ws_is_cull_bgez_site(u32 pc);
int psx_ws_is_cull_branch_keep_site(u32 pc);
int psx_ws_is_cull_clip_edge_x_load_site(u32 pc);
u32 psx_ws_clip_edge_width();
int psx_ws_is_signed_x_bound_site(u32 pc, u32 word);
u64 gpu_ws_native_wide_nclip_rescues();
// Sets the sites of games that AND the positions of a face's corners. `folds`, `fold_words` and `registers` have four elements
// per site.
void gpu_ws_set_sxy_cull_sites(const u32* kinds, const u32* folds, const u32* fold_words, const u32* registers,
                               const u32* consumers, const u32* consumer_words, int count);
u32 psx_ws_sxy_cull_vertex_reg(u32 pc, u32 word, u32 (*read_word)(u32 address)); // returns 0 if there is no such site

// --- Found without a description: functions that compare with both the screen's width and its height ---
// Null leaves a list unchanged.
void gpu_ws_set_cull_imms(const u32* widths, int width_count, const u32* heights, int height_count);
void gpu_ws_set_auto_hooks(int cull, int backdrop);
int psx_ws_func_has_screen_cull(const u32* words, int count);
int psx_ws_cull_bltz_at(const u32* words, int count, int index);
void ws_find_culls(); // call once per frame; each call searches another part of memory

// --- Results of instructions on a wider screen. Branches: 1 means taken ---
int psx_ws_cull_bltz(i32 v);
int psx_ws_cull_bgez(i32 v);
int psx_ws_cull_bltz_hi(i32 v); // x is in the upper half of `v`
int psx_ws_cull_slti(i32 v, i32 immediate);
int psx_ws_cull_slti_lower(i32 v, u32 word);
int psx_ws_cull_sltiu(u32 v, u32 immediate);
int psx_ws_cull_vxrange(u32 v, u32 immediate);
int psx_ws_cull_sltu_band(u32 a, u32 b);
u32 psx_ws_cull_lui_hi(u32 immediate, u32 unused);
u32 psx_ws_cull_sxy_and(u32 a, u32 b);
int psx_ws_cull_keep_result(int vanilla, int keep);
int psx_ws_masked_reject(u32 v, u32 mask);
i32 psx_ws_cull_scale(i32 v, i32 half_extent);
i32 psx_ws_screen_x_bound(i32 v);
i32 psx_ws_player_x_bound(i32 v);
i32 psx_ws_xclip_bound(i32 v);
i32 psx_ws_clip_edge_x(i32 v, i32 width);
i32 psx_ws_depth_bound(i32 v);
i32 psx_ws_plane_nx(i32 v);
i32 psx_ws_backdrop_x(i32 v);
i32 psx_ws_angle_widen(i32 angle); // 4096 is a full turn
i32 psx_ws_widen_angle_q12(i32 angle, i32 margin);
int psx_ws_nclip_branch(u32 pc, u32 word, i32 tested, int taken);

// These functions look up the site. They return 0 if there is none, and the instruction then runs unchanged.
int psx_ws_masked_reject_site(u32 pc, u32 word, u32 tested, int taken); // returns `taken` instead of 0
int psx_ws_cull_packed_x_site(u32 pc, u32 word, u32 a, u32 b, i32* out);
int psx_ws_cull_keep_site(u32 pc, u32 word, i32 vanilla, i32* out);
int psx_ws_cull_scale_site(u32 pc, u32 word, u32 rs, u32 rt, i32* out);
int psx_ws_angle_site(u32 pc, u32 word, u32* out);

// --- For games that leave out what is outside a cone around the camera's direction: the cone is widened ---
// Parallel arrays with one element for each site. The last six may be null.
struct AspectConeSites {
    const u32 *sites, *words, *cosines, *object_regs, *x_regs, *z_regs, *y_regs, *queue_guards;
    int count; // 256 at most
};
struct AspectConeRules {
    u32 forward_addr;       // address of the camera's direction: half-words in units of 1/4096
    i32 forward_offsets[3]; // offsets of the direction's x, z and y
    i32 object_type_offset;
    i32 hysteresis_pixels;
    // An object just outside the wide picture is only kept if more than `queue_reserve` places are free in its drawing queue.
    u32 queue_reserve, queue_count_addrs[3], queue_capacities[3], queue_type_masks[3];
};
void gpu_ws_set_aspect_cone(const AspectConeSites& sites, const AspectConeRules& rules);
int psx_ws_aspect_cone_site(CPUState* cpu, u32 pc, u32 word, int vanilla, int* out);
int psx_ws_aspect_cone_result(u32 pc, int vanilla, u32 object, i32 x, i32 z, i32 y); // returns 1 if the object is left out
int psx_ws_aspect_cone_contains(i32 x, i32 z, i32 y, i32 forward_x, i32 forward_z, i32 forward_y, i32 cosine, i32 margin);
struct AspectConeCounts {
    u64 calls, identity_43, vanilla_keep, visible_keep, guard_keep, hysteresis_keep, outside_reject, queue_reject;
};
struct WidescreenConeSiteDebug {
    u32 address;
    AspectConeCounts counts;
};
int gpu_ws_get_aspect_cone_site_debug(u32 pc, WidescreenConeSiteDebug* out); // returns 0 if there is no such site
