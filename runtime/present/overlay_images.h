// Pictures that the host draws over the game's, with any renderer: 0xAARRGGBB; null: none.
#pragma once

#include "common/types.h"

struct OverlayImages {
    struct Image {
        const u32* pixels;
        int w, h;
    } rewind, menu; // `rewind` is at the window's lower edge, `menu` covers all of it
    float slide;    // how far `rewind` has slid in from below
};
