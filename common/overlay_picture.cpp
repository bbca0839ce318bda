#include "common/overlay_picture.h"

#include "common/osd_font.h"

#include <algorithm>

void draw::clear(OverlayPicture& picture, int width, int height, u32 color) {
    picture.width = width;
    picture.height = height;
    picture.pixels.assign(size_t(width) * size_t(height), color);
}

// Fills only the part of the box that is inside the picture.
void draw::box(PictureView picture, int x, int y, int width, int height, u32 color) {
    const int right = std::min(x + width, picture.width), bottom = std::min(y + height, picture.height);
    x = std::max(x, 0);
    for (int row = std::max(y, 0); row < bottom && x < right; row++)
        std::fill_n(picture.pixels + size_t(row) * size_t(picture.width) + size_t(x), right - x, color);
}

void draw::text(PictureView picture, int x, int y, int scale, u32 color, std::string_view text) {
    for (const char letter : text) {
        const u8* rows = osd_font_glyph(letter);
        for (int i = 0; i < 64; i++)
            if (rows[i / 8] >> (i % 8) & 1) box(picture, x + i % 8 * scale, y + i / 8 * scale, scale, scale, color);
        x += 8 * scale;
    }
}

void draw::text_centered(PictureView picture, int y, int scale, u32 color, std::string_view text) {
    draw::text(picture, (picture.width - int(text.size()) * 8 * scale) / 2, y, scale, color, text);
}

void draw::image(PictureView picture, int x, int y, const u32* pixels, int width, int height) {
    for (int row = 0; row < height; row++, pixels += width)
        std::copy_n(pixels, width, picture.pixels + size_t(y + row) * size_t(picture.width) + size_t(x));
}
