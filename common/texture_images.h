// Decodes all pictures that come from outside: replacement textures, covers, bezels, icons. Takes PNG, JPEG or WebP, recognized
// by their first bytes, and returns RGBA. May be called on any thread.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

struct TextureImage {
    u32 width = 0, height = 0;
    std::vector<u8> pixels; // RGBA, rows without gaps
};
constexpr u64 TEXTURE_BYTES_MAX = 64 << 20; // encoded, and decoded

// Size alone, without decoding. `budget`: decoded bytes allowed.
bool texture_image_probe(const u8* data, size_t size, u64 budget, TextureImage* out, std::string* error);
bool texture_image_decode(const u8* data, size_t size, u64 budget, TextureImage* out, std::string* error);
bool texture_image_load(const std::string& path, u64 budget, TextureImage* out, std::string* error = nullptr);
bool texture_image_extension(const std::string& path); // true for PNG, JPEG and WebP files
