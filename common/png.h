// Writes PNG files with 8-bit RGB (3 channels) or RGBA (4 channels). Pixels are passed as tightly
// packed rows, from top to bottom.
#pragma once

#include "common/types.h"
#include <vector>

enum class PngData {
    stored,     // no compression: as fast as copying, for captures on the emulation thread
    compressed, // small files
};

// Returns the whole file as bytes. The result is empty if the size is zero or too large, or if memory is short.
std::vector<u8> png_encode(u32 width, u32 height, u32 channels, const u8* pixels, PngData data = PngData::stored);

// Writes the file. Returns false, and leaves no file behind, if it couldn't be written completely.
bool png_write(const char* path, u32 width, u32 height, u32 channels, const u8* pixels, PngData data = PngData::stored);
