/* The part of plugin_api.h for pictures that are wider than the console's. For most titles, game.toml can say the same
 * (docs/config_schema.md). Plugins are for what changes while the game runs. Valid C. */
#ifndef RUNTIME_PLUGIN_WIDESCREEN_H
#define RUNTIME_PLUGIN_WIDESCREEN_H

#include "common/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- What a drawing command shows, for this frame and the next two. `node` is the address of its node in the game's drawing
 * list. plugin_api.h has similar functions for the HUD --- */
void gpu_ws_tag_background_prim(u32 node);
void gpu_ws_tag_black_reveal_rect(u32 node);             /* clears the margins next to the rectangle */
void gpu_ws_tag_repeat_rect(u32 node, u32 repeat_width); /* repeats the rectangle in the margins */
/* The next three functions only have an effect while 3D scenes are squeezed (psx_ws_set_native_wide). */
void gpu_ws_tag_screen_prim(u32 node, i32 anchor);
void gpu_ws_tag_tiled_strip(u32 node, i32 anchor, u32 period, u32 tile_width);
void gpu_ws_tag_stretched_prim(u32 node, i32 x0, i32 x1, i32 anchor_left, i32 anchor_right);
/* Turns suppression on or off. While it is on, vertices beyond the title's depth threshold aren't moved, because they belong to
 * skies and backdrops. */
void gte_ws_set_suppress(int on);
/* Shows only the player's own view (psx_mod_render_local_view) wide, and everything else as on the console. */
void gpu_ws_set_local_view_only(int on);

/* --- Instructions with which the game leaves out what is off the screen. runtime/widescreen/cull.h says what each kind does.
 * The functions replace a list of up to 256 addresses. `words` has the instruction that must be at each address --- */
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
int gpu_ws_set_clip_edge_x_load_sites(const u32* sites, int count, u32 width); /* a width of 0 stands for 320 */
/* Returns 0 if the list is refused, because it is too long. */
int gpu_ws_set_masked_reject_sites(const u32* sites, const u32* words, const u32* masks, int count);
void gpu_ws_set_packed_x_sites(const u32* sites, const u32* words, int count);
void gpu_ws_set_cull_keep_sites(const u32* sites, const u32* words, const u32* results, int count);
void gpu_ws_set_cull_scale_sites(const u32* sites, const u32* words, const u32* operands, const u32* half_extents, int count);
void gpu_ws_set_angle_sites(const u32* sites, const u32* words, int count);
void gpu_ws_set_signed_x_bound_sites(const u32* sites, const u32* words, int count); /* at most 64 sites */

/* --- Scrolling 2D backgrounds. Where the camera reaches the end of its range, there is nothing to show on one side, so the
 * columns of that side are added to the other --- */
typedef struct WidescreenView {
    i32 left, right;         /* number of columns shown beside the console's picture */
    i32 shift;               /* positive if there are more columns on the left */
    i32 pad_left, pad_right; /* number of columns that stay empty */
#ifdef __cplusplus
    bool operator==(const WidescreenView&) const = default;
#endif
} WidescreenView;
/* Sets the guest addresses of the camera's position: half-words with its x and the two bounds of x, and a byte that is nonzero
 * while they are valid. */
void gpu_ws_set_view_anchor(u32 camera, u32 min, u32 max, u32 active);
int gpu_ws_set_view_bounds_override(int on, int min, int max);
int gpu_ws_bg2d_set_parent_links(int on);
/* Sets the memory range for packets with a view of their own. Each packet takes 32 bytes, and can also select a mirrored sprite
 * or a mod's texture. */
void gpu_ws_bg2d_set_host_arena(u32 base, u32 size);
/* Call these before and after the game writes the packets of a layer. Packets between the two addresses belong to the layer. The
 * mask has a bit for each layer with a camera of its own. */
void gpu_ws_bg2d_begin_view_layer(u32 layer, u32 address, u32 independent_mask);
void gpu_ws_bg2d_end_view_layer(u32 layer, u32 address);
/* Returns the width of the console's picture, or 0 if there is no view. */
int gpu_ws_bg2d_get_view(u32 layer, WidescreenView* out);

#ifdef __cplusplus
}
#endif

#endif
