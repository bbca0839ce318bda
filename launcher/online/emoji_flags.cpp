#include "common/texture_images.h"
#include "launcher/online/emoji.h"
#include "launcher/text.h"

#include <algorithm>
#include <bitset>
#include <cmath>

constexpr int LETTERS = 26;

static struct {
    std::vector<u8> pixels;
    int width = 0, cell_width = 0, cell_height = 0;
    std::bitset<LETTERS * LETTERS> present;
} s_sheet;

static const u8* cell_pixels(int row, int column) {
    return &s_sheet.pixels[size_t(row * s_sheet.cell_height * s_sheet.width + column * s_sheet.cell_width) * 4];
}

static bool has_ink(int row, int column) {
    const u8* pixels = cell_pixels(row, column);
    for (int y = 0; y < s_sheet.cell_height; y++)
        for (int x = 0; x < s_sheet.cell_width; x++)
            if (pixels[(y * s_sheet.width + x) * 4 + 3]) return true;
    return false;
}

bool tovel_emoji_flags_load(const char* png_path) {
    TextureImage sheet;
    if (!has_text(png_path) || !texture_image_load(png_path, TEXTURE_BYTES_MAX, &sheet)) return false;
    const int width = int(sheet.width), height = int(sheet.height);
    if (width % LETTERS || height % LETTERS) return false;
    s_sheet = {std::move(sheet.pixels), width, width / LETTERS, height / LETTERS, {}};
    for (int i = 0; i < LETTERS * LETTERS; i++) s_sheet.present[size_t(i)] = has_ink(i / LETTERS, i % LETTERS);
    return true;
}

// Returns a letter's position in the alphabet, or -1 if it isn't a letter from A to Z.
static int place_of(char letter) {
    const char capital = char(letter & ~0x20);
    return (letter & 0x40) && capital >= 'A' && capital <= 'Z' ? capital - 'A' : -1;
}

bool tovel_emoji_flags_has(char a, char b) {
    const int row = place_of(a), column = place_of(b);
    return row >= 0 && column >= 0 && s_sheet.present[size_t(row * LETTERS + column)];
}

bool tovel_emoji_flags_code(std::string_view sequence, char& a, char& b) {
    constexpr u32 REGIONAL_A = 0x1F1E6;
    if (sequence.size() != 8) return false;
    size_t length;
    const u32 first = utf8_letter(sequence, 0, length) - REGIONAL_A, second = utf8_letter(sequence, 4, length) - REGIONAL_A;
    if (first >= LETTERS || second >= LETTERS) return false;
    a = char('A' + first);
    b = char('A' + second);
    return true;
}

bool tovel_emoji_flags_render(char a, char b, int height, TovelEmojiImage& out) {
    out = {};
    if (!tovel_emoji_flags_has(a, b) || height <= 0 || height > 1024) return false;
    out.width = int(float(s_sheet.cell_width) * float(height) / float(s_sheet.cell_height) + 0.5f);
    out.height = height;
    if (out.width > 0)
        emoji_scale(cell_pixels(place_of(a), place_of(b)), s_sheet.width, s_sheet.cell_width, s_sheet.cell_height, out);
    return out.width > 0;
}

void emoji_scale(const u8* rgba, int stride, int width, int height, TovelEmojiImage& out) {
    out.pixels.assign(size_t(out.width) * size_t(out.height) * 4, 0);
    u8* pixel = out.pixels.data();
    for (int y = 0; y < out.height; y++) {
        const int top = y * height / out.height, bottom = std::clamp((y + 1) * height / out.height, top + 1, height);
        for (int x = 0; x < out.width; x++, pixel += 4) {
            const int left = x * width / out.width, right = std::clamp((x + 1) * width / out.width, left + 1, width);
            float sum[4] = {};
            for (int row = top; row < bottom; row++)
                for (int column = left; column < right; column++) {
                    const u8* from = rgba + (size_t(row) * size_t(stride) + size_t(column)) * 4;
                    const float weight = float(from[3]) / 255;
                    for (int i = 0; i < 3; i++) sum[i] += float(from[i]) * weight;
                    sum[3] += weight;
                }
            if (sum[3] <= 0) continue;
            for (int i = 0; i < 3; i++) pixel[i] = u8(std::lround(sum[i] / sum[3]));
            pixel[3] = u8(std::lround(sum[3] / float((bottom - top) * (right - left)) * 255));
        }
    }
}
