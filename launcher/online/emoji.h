// Emoji in names and chat: finding them, and drawing one as a picture. Country flags come from a sheet of our own, because
// fonts often have none.
#pragma once

#include "common/types.h"

#include <string>
#include <string_view>
#include <vector>

struct TovelEmojiImage { // RGBA, from the top
    int width = 0, height = 0;
    std::vector<u8> pixels;
};

// Returns the character at `at` and its length in bytes; invalid UTF-8 is U+FFFD with a length of 1.
u32 utf8_letter(std::string_view text, size_t at, size_t& length);
std::string utf8_text(u32 letter);

// Finds the first emoji from `from` on, including skin tones, joined emoji and flags.
bool tovel_emoji_scan(std::string_view text, size_t from, size_t& start, size_t& length);

bool tovel_emoji_render(std::string_view sequence, int size, TovelEmojiImage& out); // `size` pixels high
const char* tovel_emoji_backend_name();                                             // "none": nothing can be drawn

// --- Flags: 26 by 26 pictures; rows by the country code's first letter, columns by the second ---
bool tovel_emoji_flags_load(const char* png_path); // false: the previous sheet stays
bool tovel_emoji_flags_has(char a, char b);        // in upper or lower case
bool tovel_emoji_flags_code(std::string_view sequence, char& a, char& b);
bool tovel_emoji_flags_render(char a, char b, int height, TovelEmojiImage& out);

// Scales a picture to the size of `out` by averaging; transparent pixels don't affect the color. `stride` is in pixels.
void emoji_scale(const u8* rgba, int stride, int width, int height, TovelEmojiImage& out);
