// Functions for the views of scrolling backgrounds that only the widescreen engine uses.
#pragma once

#include "runtime/widescreen/views.h"

constexpr int WIDEST_LAYOUT = 384; // width of the widest picture that can have such a background

bool ws_view_is_configured();
int ws_view_enabled();
WidescreenView ws_view_current();
// Returns the view for the packet being drawn.
WidescreenView ws_view_packet();
void ws_view_sample();
void ws_view_refresh(); // reads the camera, unless the view was set manually
WidescreenView ws_bg2d_layer_view(u32 layer);
// Returns the node of the packet being drawn, or 0 if it isn't a marked packet in the range of gpu_ws_bg2d_set_host_arena().
u32 ws_bg2d_host_packet();

struct Bg2dState {
    Bg2dLayout layout;
    bool parent_links = true;
    u32 host_base = 0, host_size = 0; // the size is 0 if no memory range was set
};
extern Bg2dState g_bg2d;

// The record of a layer in guest memory.
struct Bg2dLayer {
    i32 x, y;        // position of the layer's camera, in pixels
    u32 first, last; // range of the layer, in pages of 256 pixels
    u32 parent;      // number of the layer whose camera this one follows, unless bit 7 is set
};
Bg2dLayer ws_bg2d_read_layer(u32 layer);
