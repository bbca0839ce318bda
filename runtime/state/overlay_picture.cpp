#include "runtime/state/overlay_picture.h"

#include "common/text.h"
#include "config/host_keymap.h"
#include "runtime/menu/osd_font.h"

#include <algorithm>
#include <cstring>

void draw::clear(OverlayPicture& picture, int width, int height, u32 color) {
    picture.width = width;
    picture.height = height;
    picture.pixels.assign(size_t(width) * size_t(height), color);
}

// What lies outside is left out.
void draw::box(OverlayPicture& picture, int x, int y, int width, int height, u32 color) {
    const int right = std::min(x + width, picture.width), bottom = std::min(y + height, picture.height);
    x = std::max(x, 0);
    for (int row = std::max(y, 0); row < bottom && x < right; row++)
        std::fill_n(&picture.pixels[size_t(row) * size_t(picture.width) + size_t(x)], right - x, color);
}

void draw::text(OverlayPicture& picture, int x, int y, int scale, u32 color, const char* text) {
    for (; *text; text++, x += 8 * scale) {
        const u8* rows = osd_font_glyph(*text);
        for (int i = 0; i < 64; i++)
            if (rows[i / 8] >> (i % 8) & 1)
                box(picture, x + i % 8 * scale, y + i / 8 * scale, scale, scale, color);
    }
}

void draw::text_centered(OverlayPicture& picture, int y, int scale, u32 color, const char* text) {
    draw::text(picture, (picture.width - int(strlen(text)) * 8 * scale) / 2, y, scale, color, text);
}

void draw::key_hints(OverlayPicture& picture, int y, u32 color, const std::string& hints, int opened_by) {
    const std::string key = uppered(host_keymap_label(opened_by));
    text_centered(picture, y, 1, color,
                  (hints + "    ESC" + (key.empty() ? "" : " / " + key) + ": BACK").c_str());
}

void draw::image(OverlayPicture& picture, int x, int y, const u32* pixels, int width, int height) {
    for (int row = 0; row < height; row++, pixels += width)
        std::copy_n(pixels, width, &picture.pixels[size_t(y + row) * size_t(picture.width) + size_t(x)]);
}
