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

// Returns the codes of all macroblocks, from top to bottom, then the next column. Each block ends with 0xFE00. `scale` is 1
// (best) to 63. `dc_step` is 1, or 4 for bit streams of version 3, which keep the DC in steps of 4. Returns nothing if a level
// doesn't fit into 10 bits: use a larger scale then.
std::vector<u16> mdec_encode_picture(const MovieImage& image, int scale, int dc_step = 1);

// Returns the frame as movies store it: 8 bytes of header, then the bit stream. `version` is 2 or 3.
std::vector<u8> mdec_pack_frame(std::span<const u16> codes, int scale, int version);

// Encodes and packs a frame at the finest scale at which it takes at most `max_bytes`. Returns nothing if the frame is too
// large even at the coarsest scale.
std::vector<u8> mdec_encode_frame(const MovieImage& image, size_t max_bytes, int version = 2);

// The decoder's default quantization table in stream order, the same for brightness and color.
extern const u8 MDEC_QUANT_TABLE[64];
// The position (8 * row + column) of each coefficient, in stream order.
extern const u8 MDEC_ZIGZAG[64];
