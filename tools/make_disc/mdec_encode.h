// Encodes pictures for the console's movie decoder: first into the halfword codes that the decoder takes, then
// into the bit stream in which movies keep those codes on disc.
#pragma once

#include "common/types.h"

#include <span>
#include <vector>

// An RGB picture, 3 bytes per pixel. If its size isn't a multiple of 16, it is padded with its edge pixels.
struct MovieImage {
    const u8* rgb;
    int width;
    int height;
};

// The codes of all macroblocks, top to bottom, then the next column; each block ends in 0xFE00.
// scale: 1 (best) to 63. dc_step: 1, or 4 for bit streams of version 3, which keep the DC in steps of 4.
// Empty when a level doesn't fit its 10 bits at this scale: take a larger one.
std::vector<u16> mdec_encode_picture(const MovieImage& image, int scale, int dc_step = 1);

// The frame as movies store it: 8 bytes of header, then the bit stream. version: 2 or 3.
std::vector<u8> mdec_pack_frame(std::span<const u16> codes, int scale, int version);

// Encodes and packs a frame at the finest scale at which it takes at most max_bytes. Empty if even the coarsest scale is too
// large.
std::vector<u8> mdec_encode_frame(const MovieImage& image, size_t max_bytes, int version = 2);

// The decoder's default quantization table in stream order, the same for brightness and color.
extern const u8 MDEC_QUANT_TABLE[64];
// Stream order: position 8 * row + column of each coefficient.
extern const u8 MDEC_ZIGZAG[64];
