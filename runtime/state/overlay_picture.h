// Small pictures that are drawn by hand: the rewind browser and the slot menu.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

struct OverlayPicture {
    int width, height;
    std::vector<u32> pixels; // 0xAARRGGBB
};

namespace draw {
void clear(OverlayPicture& picture, int width, int height, u32 color);
void box(OverlayPicture& picture, int x, int y, int width, int height, u32 color);
// Letters are 8 pixels wide, times `scale`.
void text(OverlayPicture& picture, int x, int y, int scale, u32 color, const char* text);
void text_centered(OverlayPicture& picture, int y, int scale, u32 color, const char* text);
// What keys do, and which lead back: Escape, and the host's key that opened the picture, if there is one.
void key_hints(OverlayPicture& picture, int y, u32 color, const std::string& hints, int opened_by);
void image(OverlayPicture& picture, int x, int y, const u32* pixels, int width, int height);
} // namespace draw
