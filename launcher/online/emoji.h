// Finds emoji in names and chat, and draws them as pictures. Country flags come from a sheet of our own, because fonts often
// have none.
#pragma once

#include "common/types.h"

#include <string>
#include <string_view>
#include <vector>

struct TovelEmojiImage { // RGBA pixels, from the top row down
    int width = 0, height = 0;
    std::vector<u8> pixels;
};

// Returns the character at `at`, and sets `length` to its length in bytes. Invalid UTF-8 counts as U+FFFD with a length of 1.
u32 utf8_letter(std::string_view text, size_t at, size_t& length);
std::string utf8_text(u32 letter);

// Finds the first emoji from `from` on. Skin tones, joined emoji and flags are part of the emoji.
bool tovel_emoji_scan(std::string_view text, size_t from, size_t& start, size_t& length);

bool tovel_emoji_render(std::string_view sequence, int size, TovelEmojiImage& out); // `size` is the height in pixels
const char* tovel_emoji_backend_name();                                             // returns "none" if nothing can be drawn

// --- Flags: 26 by 26 pictures; rows by the country code's first letter, columns by the second ---
bool tovel_emoji_flags_load(const char* png_path); // returns false and keeps the previous sheet on failure
bool tovel_emoji_flags_has(char a, char b);        // letters may be in upper or lower case
bool tovel_emoji_flags_code(std::string_view sequence, char& a, char& b);
bool tovel_emoji_flags_render(char a, char b, int height, TovelEmojiImage& out);

// Scales a picture to the size of `out` by averaging its pixels. Transparent pixels don't affect the color. `stride` is in
// pixels.
void emoji_scale(const u8* rgba, int stride, int width, int height, TovelEmojiImage& out);
