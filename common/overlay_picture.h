// Draws small pictures pixel by pixel: messages over the game, the rewind browser, and the slot menu.
#pragma once

#include "common/types.h"

#include <string_view>
#include <vector>

struct PictureView {
    u32* pixels; // 0xAARRGGBB, rows without gaps; not owned
    int width, height;
};

struct OverlayPicture {
    int width, height;
    std::vector<u32> pixels;

    operator PictureView() { return {pixels.data(), width, height}; }
};

namespace draw {
void clear(OverlayPicture& picture, int width, int height, u32 color);
void box(PictureView picture, int x, int y, int width, int height, u32 color);
// Draws a line of text. Letters are 8 * `scale` pixels wide.
void text(PictureView picture, int x, int y, int scale, u32 color, std::string_view text);
void text_centered(PictureView picture, int y, int scale, u32 color, std::string_view text);
void image(PictureView picture, int x, int y, const u32* pixels, int width, int height);
} // namespace draw
