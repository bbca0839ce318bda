// Helpers for tests and benchmarks that use the movie decoder as a game would, and compare its pictures.
#pragma once

#include "runtime/devices/mdec/mdec.h"
#include "tools/make_disc/mdec_encode.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace mdec_rig {

enum : u32 { DATA = 0x1F801820, CONTROL = 0x1F801824 };
enum : u32 {
    DECODE_4 = 0x20000000,
    DECODE_8 = 0x28000000,
    DECODE_24 = 0x30000000,
    DECODE_15 = 0x38000000,
    OUTPUT_SIGNED = 1 << 26
};
constexpr u16 END_OF_BLOCK = 0xFE00;

inline u32 status() { return mdec_read(CONTROL); }

inline void send(u32 command, const std::vector<u16>& codes) {
    std::vector<u16> padded = codes;
    if (padded.size() % 2) padded.push_back(END_OF_BLOCK);
    mdec_write(DATA, command | u32(padded.size() / 2));
    mdec_dma_write_words(reinterpret_cast<const u8*>(padded.data()), u32(padded.size() / 2));
}

inline std::vector<u8> receive() {
    std::vector<u8> pixels(4 * size_t(mdec_dma_read_run()));
    mdec_dma_read_words(pixels.data(), u32(pixels.size() / 4));
    return pixels;
}

// Resets the decoder, and sends it the tables that every movie uses.
inline void set_up() {
    mdec_init();
    mdec_write(DATA, 0x40000001);
    for (int table = 0; table < 2; table++)
        for (int i = 0; i < 64; i += 4)
            mdec_write(DATA, MDEC_QUANT_TABLE[i] | MDEC_QUANT_TABLE[i + 1] << 8 | MDEC_QUANT_TABLE[i + 2] << 16 |
                                 u32(MDEC_QUANT_TABLE[i + 3]) << 24);
    mdec_write(DATA, 0x60000000);
    const auto factor = [](int i) {
        const int row = i / 8, column = i % 8;
        if (row == 0) return u32(0x5A82);
        return u32(u16(i16(std::floor(32768 * std::cos((2 * column + 1) * row * std::numbers::pi / 16)))));
    };
    for (int i = 0; i < 64; i += 2) mdec_write(DATA, factor(i) | factor(i + 1) << 16);
}

// Returns the codes of a macroblock with a single color. The DC value is eight times the sample, divided by a quantizer of 2.
inline std::vector<u16> flat_macroblock(int y, int cr, int cb) {
    std::vector<u16> codes;
    for (int level : {cr, cb, y, y, y, y}) {
        codes.push_back(u16(1 << 10 | (level * 4 & 0x3FF)));
        codes.push_back(END_OF_BLOCK);
    }
    return codes;
}

struct Picture {
    int width, height;
    std::vector<u8> rgb;
};

// Returns a picture with smooth shades, colored discs with sharp edges, and a fine texture.
inline Picture test_picture(int width, int height) {
    Picture picture{width, height, {}};
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            const double dx = x - width * 0.6, dy = y - height * 0.4;
            const bool disc = dx * dx + dy * dy < height * height / 16.0;
            const double wave = 8 * std::sin(x * 0.7) * std::cos(y * 0.5);
            const double shade[3] = {60 + 120.0 * x / width, 40 + 140.0 * y / height, 150 - 90.0 * x / width};
            for (int i = 0; i < 3; i++) picture.rgb.push_back(u8(std::clamp(shade[i] + wave + (disc ? 30 : 0), 0.0, 255.0)));
        }
    }
    return picture;
}

inline std::vector<u16> encode(const Picture& picture, int scale) {
    return mdec_encode_picture({picture.rgb.data(), picture.width, picture.height}, scale);
}

// Arranges decoded pixels as a picture. The decoder returns macroblocks column by column.
inline Picture arrange(const std::vector<u8>& pixels, u32 command, int width, int height) {
    Picture picture{width, height, std::vector<u8>(size_t(width) * height * 3)};
    const bool is_24bit = (command >> 27 & 3) == 2;
    const u8 flip = command & OUTPUT_SIGNED ? 0x80 : 0;
    size_t at = 0;
    for (int column = 0; column < width; column += 16)
        for (int row = 0; row < height; row += 16)
            for (int y = row; y < row + 16; y++)
                for (int x = column; x < column + 16; x++) {
                    u8* rgb = &picture.rgb[(size_t(y) * width + x) * 3];
                    if (is_24bit) {
                        for (int i = 0; i < 3; i++) rgb[i] = pixels.at(at++) ^ flip;
                        continue;
                    }
                    const int pixel = pixels.at(at) | pixels.at(at + 1) << 8;
                    at += 2;
                    for (int i = 0; i < 3; i++) rgb[i] = u8((pixel >> (5 * i) & 31) << 3);
                }
    return picture;
}

inline double psnr(const Picture& a, const Picture& b) {
    double sum = 0;
    for (size_t i = 0; i < a.rgb.size(); i++) sum += std::pow(a.rgb[i] - b.rgb[i], 2);
    return 10 * std::log10(255.0 * 255.0 * a.rgb.size() / sum);
}

} // namespace mdec_rig
