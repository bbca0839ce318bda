// Scrolling 2D backgrounds in a picture with extra columns. Where the camera reaches the end of its range, there is nothing to
// show on one side, so the columns of that side are added to the other. plugin_widescreen.h has the functions for plugins.
#pragma once

#include "runtime/include/plugin_widescreen.h"

// --- Where the view comes from ---
// Moves the view by `anchor` columns in this frame and the next, instead of following the camera.
void gpu_ws_set_manual_view_anchor(int on, int anchor);

// --- Backgrounds in layers ---
// Describes where the game keeps its layers: addresses in guest memory, except for the counts and strides.
//
// A layer's record has half-words with its position (x at offset 10, y at 14), and bytes with its first and last page of 256
// pixels (at 77 and 78). The byte at 82 is the number of another layer if this one moves along with it, or else 0x80.
// `ring_base` is the address of the first layer's ring: 32 rows of `ring_cols` half-words, one for each cell of 16 x 16 pixels.
//
// The columns that the game itself doesn't fill are copied from its map. The word at 0x1F800004 is the map's address, and the one
// at 0x1F800008 that of the blocks, which have 16 x 16 cells. If either is 0, nothing is copied. The map has a byte for each
// block. `map_size_addr` is the address of its width, a byte, and `layer_stride_addr` that of its size per layer, a half-word.
struct Bg2dLayout {
    u32 layer_base = 0x800971F8, ring_base = 0x800A21B8;
    u32 map_size_addr = 0x800CD338, layer_stride_addr = 0x8008EC10;
    u32 ring_cols = 64; // must be a power of two
    u32 layer_count = 3, layer_struct_stride = 84;
    i32 packet_cap = 1000;
};
void gpu_ws_bg2d_configure(const Bg2dLayout& layout);
