// Single drawing commands in the widescreen engine. Mods and the title's plugins tag packets. For each command, the GPU asks
// the engine where to draw it.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/include/plugin_widescreen.h"
#include "runtime/render/shape.h"

// --- What a packet is: by the address of its node in a drawing list, for this frame and the next two. plugin_widescreen.h has
// more of these functions ---
void gpu_ws_tag_hud_prim(u32 node, i32 anchor); // part of the HUD; the anchor is -1 for left, 0 for middle, 1 for right
void gpu_ws_tag_feedback_rect(u32 node);        // tags a rectangle that shows another buffer's picture
void gpu_ws_tag_screen_mask_quad(u32 node);     // tags a quad that covers the screen
void gpu_ws_tag_radial_screen_mask_quad(u32 node, float scale);
void gpu_ws_tag_hud_primitive(u32 node, i32 anchor);
void gpu_ws_tag_world_primitive(u32 node, i32 world);
// Tags the packet at r4 as a sprite of the HUD. Called at the functions below, and available to translated code.
void psx_ws_sprite_tag(CPUState* cpu);
// Sets the guest functions that are called with such a packet.
void gpu_ws_set_sprite_functions(const u32* functions, int count);

struct WidescreenTagStats {
    u64 tag_calls, rejected, hits, stale, mismatched;
    u32 last_tag_frame, last_hit_frame;
};
void gpu_ws_get_tag_stats(WidescreenTagStats* hud, WidescreenTagStats* background);
// These statistics aren't kept, so all numbers are 0.
void gpu_ws_get_role_stats(WidescreenTagStats* hud, WidescreenTagStats* world);

// --- How the HUD is placed ---
// Chooses whether to find the HUD without tags. It then consists of the small, upright pieces that are drawn last.
void gpu_ws_set_auto_ui_squash(int on);
void gpu_ws_set_auto_ui_in_place(int on);
void gpu_ws_set_auto_ui_proportional(int on);
void gpu_ws_set_clear_reveal(int on);
void gpu_ws_set_nw_hud_corners(int on);
int gpu_ws_set_nw_hud_tag_rects(int on);
void gpu_ws_set_nw_left_hud_packet_range(u32 lo, u32 hi);

// --- Drawing lists; called by the DMA controller ---
void gpu_ws_prepass_linked_list(u32 address); // call before the list is sent
void gpu_ws_validate_linked_list_header(u32 address, u32 header);
void gpu_ws_validate_linked_list_node(u32 address, u32 words);
size_t psx_ws_ui_groups_json(char* text, size_t size); // writes members of an object

// --- Called by the GPU for textured polygons while g_gpu_precise ---
bool native_wide_projective_draw(); // returns true if it has drawn the polygon, whatever its size

// --- Called by the GPU while g_ws_on. Positions are the guest's, without the drawing offset ---
void ws_command_begins();   // call when all words of a command have arrived
extern bool g_ws_census_on; // true if all commands are recorded, even if the picture isn't wide
extern bool g_ws_full_x;    // true if the command's x coordinates have 16 bits
// Returns 2 if two players share a part of the HUD, so that each player gets a copy. Returns 1 otherwise.
int ws_ui_copies();
void ws_choose_ui_copy(int copy); // -1 returns to normal drawing
void ws_place_line(i32 x[2], i32 y[2]);
// Places a piece of the HUD in a squeezed picture. The corners are rounded to whole columns. For renderers with a higher
// resolution, x16() and y16() convert the guest's own positions to exact ones.
struct WideSqueeze {
    bool is_on = false;
    double from_x = 0, to_x = 0, from_y = 0, width = 1, height = 1;
    i32 x16(i32 x) const; // returns 16.16 fixed point
    i32 y16(i32 y) const;
};
extern WideSqueeze g_ws_squeeze; // applies to the polygon or rectangle that was placed last
void ws_place_polygon(i32 x[], i32 y[], int corners);
struct WideRect {
    i32 x, y, w, h;
};
WideRect ws_place_rect(WideRect rect, bool textured, bool fixed_size);
// True if a mod sends packets that have more fields than the console reads (views.h).
extern bool g_ws_host_packets;
struct WideSprite {
    bool mirrored;
    // A bank of a mod's textures (runtime/mods/texture_banks.h), or 0 if the texture is in VRAM.
    u32 bank;
};
WideSprite ws_host_sprite();                     // returns these fields for a sprite of 16 x 16 pixels
bool ws_draw_tiled_rect(const GpuShape& rect);   // returns true if the rectangle has been drawn, as tiles
void ws_draw_rect_margins(const GpuShape& rect); // draws the parts of the rectangle that belong in the margins
bool ws_draws_divider(i32 left, i32 top, i32 right, i32 bottom);
void ws_fill(i32 x, i32 y, i32 h, u16 color);
void draw_area_host_x_bounds(i32* left, i32* right);
void ws_nw_sync_target(); // call when the drawing area, the display or the whole state has changed
void split_trace_note_draw_area();
void ws_display_starts_at(i32 x);
void ws_display_turned_off();
void ws_vblank();
void ws_reset(); // call when the chip is reset
void ws_state_was_loaded();
