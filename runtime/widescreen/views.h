// Scrolling 2D backgrounds in a picture with extra columns. Where the camera reaches the end of its range, there is nothing to
// show on one side, so the columns of that side are added to the other.
#pragma once

#include "common/types.h"

struct WidescreenView {
    i32 left = 0, right = 0;         // number of columns shown beside the console's picture
    i32 shift = 0;                   // positive if there are more columns on the left
    i32 pad_left = 0, pad_right = 0; // number of columns that stay empty
    bool operator==(const WidescreenView&) const = default;
};

// --- Where the view comes from ---
// Sets the guest addresses of the camera's position: half-words with its x and the two bounds of x, and a byte that is nonzero
// while they are valid.
void gpu_ws_set_view_anchor(u32 camera, u32 min, u32 max, u32 active);
int gpu_ws_set_view_bounds_override(int on, int min, int max);
// Moves the view by `anchor` columns in this frame and the next, instead of following the camera.
void gpu_ws_set_manual_view_anchor(int on, int anchor);

// --- Backgrounds in layers ---
// Describes where the game keeps its layers: addresses in guest memory, except for the counts and strides.
struct Bg2dLayout {
    u32 layer_base = 0x800971F8, ring_base = 0x800A21B8;
    u32 map_size_addr = 0x800CD338, layer_stride_addr = 0x8008EC10;
    u32 ring_cols = 64; // must be a power of two
    u32 layer_count = 3, layer_struct_stride = 84;
    i32 packet_cap = 1000;
};
void gpu_ws_bg2d_configure(const Bg2dLayout& layout);
int gpu_ws_bg2d_set_parent_links(int on);
// Sets the memory range for packets with a view of their own. Each packet takes 32 bytes, and can also select a mirrored sprite
// or a mod's texture.
void gpu_ws_bg2d_set_host_arena(u32 base, u32 size);
// Call these before and after the game writes the packets of a layer. Packets between the two addresses belong to the layer.
// The mask has a bit for each layer with a camera of its own.
void gpu_ws_bg2d_begin_view_layer(u32 layer, u32 address, u32 independent_mask);
void gpu_ws_bg2d_end_view_layer(u32 layer, u32 address);
// Returns the width of the console's picture, or 0 if there is no view.
int gpu_ws_bg2d_get_view(u32 layer, WidescreenView* out);
