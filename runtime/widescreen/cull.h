// The widescreen engine: where a game decides that something is off its screen. Its title's description names the
// instructions, the sites; what they answer is computed for the wider picture. Without a margin it is what the console answers.
//
// Addresses may name any segment. Lists keep 256 sites at most, unless said otherwise.
#pragma once

#include "runtime/include/cpu_state.h"

#include <vector>

// --- Sites ---
enum WidescreenSiteKind : u32 {
    // Known by their address
    WS_SITE_SCREEN_X,         // looks whether x, often in the upper half, is on the screen
    WS_SITE_BIAS,             // adds what lies left of the screen, for a check by WS_SITE_RANGE
    WS_SITE_BIAS_LOWER,       // the same, subtracted
    WS_SITE_RANGE,            // the check: less than the width, and all that was added
    WS_SITE_SLTI,             // left of the right edge
    WS_SITE_SLTI_LOWER,       // left of the left edge
    WS_SITE_NEGSUB,           // negates a half extent, to compare with the left edge
    WS_SITE_VXRANGE,          // 16 bits that are less than the width
    WS_SITE_DEPTH,            // a distance, in a view that is wider
    WS_SITE_PLANE_NX,         // loads x of a clipping plane's normal
    WS_SITE_XCLIP_LOAD,       // loads the farthest x
    WS_SITE_CLIP_EDGE_X_LOAD, // loads the left or the right edge
    WS_SITE_BLTZ,             // branches for what is left of the screen
    WS_SITE_BGEZ,             // and for what isn't
    WS_SITE_BRANCH_KEEP,      // branches to where things are left out
    // Known by their address and the instruction there
    WS_SITE_WITH_WORD,
    WS_SITE_PACKED_X = WS_SITE_WITH_WORD, // compares x and y, in one word
    WS_SITE_ANGLE,                        // half the angle that the camera sees
    WS_SITE_SIGNED_X_BOUND,               // an edge, counted from the middle; 64 at most
    WS_SITE_MASKED_REJECT,                // tests flags of what is left out; a: those that count
    WS_SITE_KEEP,                         // a: its result
    WS_SITE_SCALE,                        // compares with an extent; a: 0 scales rs, 1 rt; b: half the extent
    WS_SITE_NCLIP_ZERO,                   // branches for faces that are seen from the side
    WS_SITE_NCLIP,                        // and from behind; a: 1 means the face before
    WS_SITE_KINDS
};
struct WidescreenSite {
    u32 address, word = 0, a = 0, b = 0;
};
// In place of those there were. It returns how many are kept; -1: the list is too long, and refused.
int ws_set_sites(WidescreenSiteKind kind, std::vector<WidescreenSite> sites);
const WidescreenSite* ws_find_site(WidescreenSiteKind kind, u32 pc, u32 word = 0);

// --- The same by name. Setters take a parallel array for each member ---
int gpu_ws_set_cull_screen_x_sites(const u32* sites, int count);
int gpu_ws_set_explicit_cull_sites(const u32* bias, int bias_count, const u32* slti, int slti_count, const u32* range,
                                   int range_count);
int gpu_ws_set_bias_lower_cull_sites(const u32* sites, int count);
int gpu_ws_set_slti_lower_cull_sites(const u32* sites, int count);
int gpu_ws_set_negsub_cull_sites(const u32* sites, int count);
int gpu_ws_set_vxrange_cull_sites(const u32* sites, int count);
int gpu_ws_set_depth_cull_sites(const u32* sites, int count);
int gpu_ws_set_plane_nx_sites(const u32* sites, int count);
int gpu_ws_set_xclip_load_sites(const u32* sites, int count);
int gpu_ws_set_branch_cull_sites(const u32* bltz, int bltz_count, const u32* bgez, int bgez_count, const u32* keep,
                                 int keep_count);
int gpu_ws_set_clip_edge_x_load_sites(const u32* sites, int count, u32 width); // 0: 320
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
int gpu_ws_set_masked_reject_sites(const u32* sites, const u32* words, const u32* masks, int count); // 0: refused
void gpu_ws_set_packed_x_sites(const u32* sites, const u32* words, int count);
void gpu_ws_set_cull_keep_sites(const u32* sites, const u32* words, const u32* results, int count);
void gpu_ws_set_cull_scale_sites(const u32* sites, const u32* words, const u32* operands, const u32* half_extents, int count);
void gpu_ws_set_angle_sites(const u32* sites, const u32* words, int count);
void gpu_ws_set_signed_x_bound_sites(const u32* sites, const u32* words, int count); // 64 at most
int psx_ws_is_signed_x_bound_site(u32 pc, u32 word);
u64 gpu_ws_native_wide_nclip_rescues();
// The positions of a face's corners are ANDed together; four places an entry in the first three arrays.
void gpu_ws_set_sxy_cull_sites(const u32* kinds, const u32* folds, const u32* fold_words, const u32* registers,
                               const u32* consumers, const u32* consumer_words, int count);
u32 psx_ws_sxy_cull_vertex_reg(u32 pc, u32 word, u32 (*read_word)(u32 address)); // 0: no such site

// --- Found without a description: functions that compare with the screen's width and its height ---
void gpu_ws_set_cull_imms(const u32* widths, int width_count, const u32* heights, int height_count); // null: as before
int psx_ws_is_cull_w_imm(u32 value);
void gpu_ws_set_auto_hooks(int cull, int backdrop);
int psx_ws_auto_cull_on();
int psx_ws_func_has_screen_cull(const u32* words, int count);
int psx_ws_cull_bltz_at(const u32* words, int count, int index);
void ws_find_culls(); // once per frame: in a part of memory each time

// --- What instructions answer on a wider screen. Branches: 1 is taken ---
int psx_ws_cull_bltz(i32 v);
int psx_ws_cull_bgez(i32 v);
int psx_ws_cull_bltz_hi(i32 v); // x in the upper half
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
i32 psx_ws_angle_widen(i32 angle); // 4096 a turn
i32 psx_ws_widen_angle_q12(i32 angle, i32 margin);
int psx_ws_nclip_branch(u32 pc, u32 word, i32 tested, int taken);

// These look their site up and answer 0 when there is none; then the instruction goes its usual way.
int psx_ws_masked_reject_site(u32 pc, u32 word, u32 tested, int taken); // but this one answers `taken`
int psx_ws_cull_packed_x_site(u32 pc, u32 word, u32 a, u32 b, i32* out);
int psx_ws_cull_keep_site(u32 pc, u32 word, i32 vanilla, i32* out);
int psx_ws_cull_scale_site(u32 pc, u32 word, u32 rs, u32 rt, i32* out);
int psx_ws_angle_site(u32 pc, u32 word, u32* out);

// --- Things beyond a cone around the camera's direction are left out: the cone is made wider ---
struct AspectConeSites { // parallel arrays; the last six may be null
    const u32 *sites, *words, *cosines, *object_regs, *x_regs, *z_regs, *y_regs, *queue_guards;
    int count; // 256 at most
};
struct AspectConeRules {
    u32 forward_addr;       // three half-words, 4096 is one
    i32 forward_offsets[3]; // of x, z and y
    i32 object_type_offset;
    i32 hysteresis_pixels;
    // What the wider cone lets through must leave room in the queues for drawing.
    u32 queue_reserve, queue_count_addrs[3], queue_capacities[3], queue_type_masks[3];
};
void gpu_ws_set_aspect_cone(const AspectConeSites& sites, const AspectConeRules& rules);
int psx_ws_aspect_cone_site(CPUState* cpu, u32 pc, u32 word, int vanilla, int* out);
int psx_ws_aspect_cone_result(u32 pc, int vanilla, u32 object, i32 x, i32 z, i32 y); // 1: left out
int psx_ws_aspect_cone_contains(i32 x, i32 z, i32 y, i32 forward_x, i32 forward_z, i32 forward_y, i32 cosine, i32 margin);
struct AspectConeCounts {
    u64 calls, identity_43, vanilla_keep, visible_keep, guard_keep, hysteresis_keep, outside_reject, queue_reject;
};
struct WidescreenConeSiteDebug {
    u32 address;
    AspectConeCounts counts;
};
int gpu_ws_get_aspect_cone_site_debug(u32 pc, WidescreenConeSiteDebug* out); // 0: there is none
