// Views of scrolling backgrounds, as the widescreen engine's files share them.
#pragma once

#include "runtime/widescreen/views.h"

constexpr int WIDEST_LAYOUT = 384; // pictures in higher resolutions have no such backgrounds

bool ws_view_is_configured();
int ws_view_enabled();
WidescreenView ws_view_current();
WidescreenView ws_view_packet(); // of the packet being drawn
void ws_view_sample();
void ws_view_refresh(); // samples the camera, unless the view was set manually
WidescreenView ws_bg2d_layer_view(u32 layer);
u32 ws_bg2d_host_packet(); // node of the packet being drawn; 0: not from the host's arena

struct Bg2dState {
    Bg2dLayout layout;
    bool parent_links = true;
    u32 host_base = 0, host_size = 0; // size 0: there is no host's arena
};
extern Bg2dState g_bg2d;

// A layer's record in guest memory.
struct Bg2dLayer {
    i32 x, y;        // of its camera, in pixels
    u32 first, last; // pages of 256 pixels
    u32 parent;      // bit 7 clear: the layer whose camera it follows
};
Bg2dLayer ws_bg2d_read_layer(u32 layer);
