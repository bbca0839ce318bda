// The widescreen engine: single drawing commands. Mods and the title's plugins say what a packet is; the picture chip asks
// where it goes.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/render/shape.h"

// --- What a packet is: by the address of its node in a drawing list, for this frame and the next two ---
void gpu_ws_tag_hud_prim(u32 node, i32 anchor); // part of the display: -1 left, 0 middle, 1 right
void gpu_ws_tag_background_prim(u32 node);
void gpu_ws_tag_black_reveal_rect(u32 node);             // the margins turn black with it
void gpu_ws_tag_repeat_rect(u32 node, u32 repeat_width); // goes on in the margins
void gpu_ws_tag_feedback_rect(u32 node);                 // shows another buffer's picture
void gpu_ws_tag_screen_mask_quad(u32 node);              // covers the screen
void gpu_ws_tag_radial_screen_mask_quad(u32 node, float scale);
void gpu_ws_tag_screen_prim(u32 node, i32 anchor); // these three only with WS_RATIO
void gpu_ws_tag_tiled_strip(u32 node, i32 anchor, u32 period, u32 tile_width);
void gpu_ws_tag_stretched_prim(u32 node, i32 x0, i32 x1, i32 anchor_left, i32 anchor_right);
void gpu_ws_tag_hud_primitive(u32 node, i32 anchor);
void gpu_ws_tag_world_primitive(u32 node, i32 world);
void psx_ws_sprite_tag(CPUState* cpu); // for translated code: the packet at r4 is a sprite of the display

struct WidescreenTagStats {
    u64 tag_calls, rejected, hits, stale, mismatched;
    u32 last_tag_frame, last_hit_frame;
};
void gpu_ws_get_tag_stats(WidescreenTagStats* hud, WidescreenTagStats* background);
void gpu_ws_get_role_stats(WidescreenTagStats* hud, WidescreenTagStats* world); // not kept: zeros

// --- How the display is placed ---
void gpu_ws_set_auto_ui_squash(int on); // found without tags: what is drawn last, small and upright
void gpu_ws_set_auto_ui_in_place(int on);
void gpu_ws_set_auto_ui_proportional(int on);
void gpu_ws_set_clear_reveal(int on);
void gpu_ws_set_nw_hud_corners(int on);
int gpu_ws_set_nw_hud_tag_rects(int on);
void gpu_ws_set_nw_left_hud_packet_range(u32 lo, u32 hi);

// --- Drawing lists, told by the DMA controller ---
void gpu_ws_prepass_linked_list(u32 address); // before it is sent
void gpu_ws_validate_linked_list_header(u32 address, u32 header);
void gpu_ws_validate_linked_list_node(u32 address, u32 words);
size_t psx_ws_ui_groups_json(char* text, size_t size); // members of an object

// --- The picture chip, while g_ws_on. Positions are the guest's, before the drawing offset ---
void ws_command_begins();         // a command's words are complete
extern bool g_ws_census_on;       // someone wants to know of them all, however wide the picture is
extern bool g_ws_full_x;          // its x coordinates have 16 bits
int ws_ui_copies();               // 2: it belongs to two players, and each gets one
void ws_choose_ui_copy(int copy); // -1: back to normal
void ws_place_line(i32 x[2], i32 y[2]);
// What a squeezed picture does to a piece of the display. Its places are whole columns; a renderer that shows more than these
// can have the true ones, by the piece's places as the guest gave them.
struct WideSqueeze {
    bool is_on = false;
    double from_x = 0, to_x = 0, from_y = 0, width = 1, height = 1;
    i32 x16(i32 x) const; // 16.16
    i32 y16(i32 y) const;
};
extern WideSqueeze g_ws_squeeze; // of the polygon or rectangle that was placed last
// False: it was drawn.
bool ws_place_polygon(i32 x[], i32 y[], int corners);
struct WideRect {
    i32 x, y, w, h;
};
WideRect ws_place_rect(WideRect rect, bool textured, bool fixed_size);
extern bool g_ws_host_packets; // a mod has packets that say more than the console reads (views.h)
struct WideSprite {
    bool mirrored;
    u32 bank; // of textures that mods bring (runtime/mods/texture_banks.h); 0: it lies in VRAM
};
WideSprite ws_host_sprite();                          // what such a packet says of its sprite of 16 x 16
bool ws_rect_is_drawn_in_parts(const GpuShape& rect); // it was, as tiles
void ws_rect_was_drawn(const GpuShape& rect);         // what belongs to it in the margins
bool ws_draws_divider(i32 left, i32 top, i32 right, i32 bottom);
void ws_fill(i32 x, i32 y, i32 h, u16 color);
void draw_area_host_x_bounds(i32* left, i32* right);
void ws_nw_sync_target(); // drawing area, display or another state changed
void split_trace_note_draw_area();
void ws_display_starts_at(i32 x);
void ws_display_goes_off();
void ws_vblank();
void ws_reset(); // with the chip
void ws_state_was_loaded();
