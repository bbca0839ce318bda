// The widescreen engine: scrolling 2D backgrounds in a picture with extra columns. Where the camera reaches the end of its
// range, there is nothing to show on one side, and the other side gets those columns.
#pragma once

#include "common/types.h"

struct WidescreenView {
    i32 left = 0, right = 0;         // columns shown beside the console's picture
    i32 shift = 0;                   // positive: more on the left
    i32 pad_left = 0, pad_right = 0; // columns that stay empty
    bool operator==(const WidescreenView&) const = default;
};

// --- Where the view comes from ---
// Addresses of half-words with the camera's x and its bounds, and of a byte that is nonzero while they are valid.
void gpu_ws_set_view_anchor(u32 camera, u32 min, u32 max, u32 active);
int gpu_ws_set_view_bounds_override(int on, int min, int max);
void gpu_ws_set_manual_view_anchor(int on, int anchor); // overrides the camera for this frame and the next

// --- Backgrounds in layers ---
// Their layout in guest memory: addresses, except for counts and strides.
struct Bg2dLayout {
    u32 layer_base = 0x800971F8, ring_base = 0x800A21B8;
    u32 map_size_addr = 0x800CD338, layer_stride_addr = 0x8008EC10;
    u32 ring_cols = 64; // a power of two
    u32 layer_count = 3, layer_struct_stride = 84;
    i32 packet_cap = 1000;
};
void gpu_ws_bg2d_configure(const Bg2dLayout& layout);
int gpu_ws_bg2d_set_parent_links(int on);
// Packets in this part of memory have 32 bytes. Each has its own view, and maybe a mirrored sprite or a mod's texture.
void gpu_ws_bg2d_set_host_arena(u32 base, u32 size);
// Packets between the two addresses belong to the layer. The mask has a bit for each layer with a camera of its own.
void gpu_ws_bg2d_begin_view_layer(u32 layer, u32 address, u32 independent_mask);
void gpu_ws_bg2d_end_view_layer(u32 layer, u32 address);
int gpu_ws_bg2d_get_view(u32 layer, WidescreenView* out); // returns the console's width; 0: there is no view
