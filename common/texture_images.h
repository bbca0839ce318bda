// Decodes pictures that come from outside, such as replacement textures, covers, bezels and icons. They may be PNG, JPEG or
// WebP files, which are recognized by their first bytes. All functions may be called on any thread.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

struct TextureImage {
    u32 width = 0, height = 0;
    std::vector<u8> pixels; // RGBA, rows without gaps
};

// Largest size of a file, and of its decoded pixels.
constexpr u64 TEXTURE_BYTES_MAX = 64 << 20;

// Reads only the picture's size, without decoding it. Here and below, `budget` is the largest number of decoded bytes.
bool texture_image_probe(const u8* data, size_t size, u64 budget, TextureImage* out, std::string* error);
bool texture_image_decode(const u8* data, size_t size, u64 budget, TextureImage* out, std::string* error);
bool texture_image_load(const std::string& path, u64 budget, TextureImage* out, std::string* error = nullptr);
// Returns true for the names of PNG, JPEG and WebP files.
bool texture_image_extension(const std::string& path);
