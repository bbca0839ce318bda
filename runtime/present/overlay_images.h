// Images that the host draws over the game's picture, with any renderer. Pixels are 0xAARRGGBB. An image is null if there is
// none.
#pragma once

#include "common/types.h"

struct OverlayImages {
    struct Image {
        const u32* pixels;
        int w, h;
    } rewind, menu; // `rewind` is at the window's lower edge, `menu` covers all of it
    float slide;    // how far `rewind` has slid in from below
};
