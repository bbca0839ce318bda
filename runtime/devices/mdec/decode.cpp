// Decodes run-length codes to blocks, and blocks to a picture.
#include "runtime/devices/mdec/mdec_local.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u16 END_OF_BLOCK = 0xFE00; // also fills the space between blocks

// Where the k-th coefficient of the stream goes. The transform needs rows and columns swapped.
// clang-format off
constexpr u8 STREAM_TO_BLOCK[64] = {
    0,  8,  1,  2,  9,  16, 24, 17, 10, 3,  4,  11, 18, 25, 32, 40,
    33, 26, 19, 12, 5,  6,  13, 20, 27, 34, 41, 48, 56, 49, 42, 35,
    28, 21, 14, 7,  15, 22, 29, 36, 43, 50, 57, 58, 51, 44, 37, 30,
    23, 31, 38, 45, 52, 59, 60, 53, 46, 39, 47, 54, 61, 62, 55, 63};
// clang-format on

i32 level(u16 code) { return i16(u16(code << 6)) >> 6; }

// Returns a coefficient at sixteen times its value, rounded toward zero by half a unit.
i16 coefficient(i32 scaled, i32 level) {
    const i32 value = scaled * 16 - (level > 0 ? 8 : level < 0 ? -8 : 0);
    return i16(std::clamp(value, -0x4000, 0x3FFF));
}
i16 unscaled_coefficient(i32 level) { return i16(level * 32); }

void decode_block(MdecDecode& d, const u8* quant, MdecBlock& block) {
    const u16* codes = d.codes;
    u32 at = d.position;
    d.blocks_started++;
    memset(&block, 0, sizeof block);

    u16 code = codes[at++];
    while (code == END_OF_BLOCK && at < d.count) code = codes[at++];
    const i32 quant_scale = code >> 10;
    const i32 dc = level(code);
    block.v[0] = quant[0] ? coefficient(dc * quant[0], dc) : unscaled_coefficient(dc);

    u32 k = 0;
    bool dc_only = true;
    while (k != 63 && at < d.count) {
        code = codes[at++];
        if (code == END_OF_BLOCK) break;
        k += (code >> 10) + 1u;
        if (k > 63) break;
        const i32 ac = level(code);
        const i32 factor = quant[k] * quant_scale;
        block.v[STREAM_TO_BLOCK[k]] = factor ? coefficient((ac * factor) >> 3, ac) : unscaled_coefficient(ac);
        dc_only = false;
    }
    d.position = at;
    g_mdec_paths.transform(block, *d.matrix, dc_only);
}

} // namespace

// Packs samples into four bits each, rounded like colors. The first of two pixels is in the lower half of the byte.
static u8* pack_half_bytes(const MdecBlock& block, u8* out) {
    const auto half_byte = [](int sample) { return std::min(sample + 8, 127) >> 4 & 15; };
    for (int i = 0; i < 64; i += 2) *out++ = u8(half_byte(block.v[i]) | half_byte(block.v[i + 1]) << 4);
    return out;
}

u32 mdec_decode_gray(MdecDecode& d, bool half_bytes, bool is_signed, u8* out) {
    const u8* start = out;
    const u8 flip = is_signed ? 0 : half_bytes ? 0x88 : 0x80;
    while (d.position < d.count) {
        MdecBlock block;
        u8* pixels = out;
        decode_block(d, d.quant_y, block);
        out = half_bytes ? pack_half_bytes(block, out) : std::copy_n(block.v, 64, out);
        for (; pixels < out; pixels++) *pixels ^= flip;
        d.units_done++;
    }
    d.result = 1;
    return u32(out - start);
}

u32 mdec_decode_color(MdecDecode& d, MdecPixelFormat format, u8* out) {
    const u8* start = out;
    while (d.position < d.count) {
        MdecBlock blocks[MDEC_BLOCKS];
        for (u32 i = 0; i < MDEC_BLOCKS; i++) {
            if (d.position >= d.count) {
                d.result = 2 + i;
                return u32(out - start);
            }
            decode_block(d, i < MDEC_Y ? d.quant_uv : d.quant_y, blocks[i]);
        }
        g_mdec_paths.color(blocks, format, out);
        out += format.macroblock_bytes();
        d.units_done++;
    }
    d.result = 1;
    return u32(out - start);
}
