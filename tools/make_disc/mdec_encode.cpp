#include "tools/make_disc/mdec_encode.h"

#include "common/bytes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numbers>

// clang-format off
const u8 MDEC_QUANT_TABLE[64] = {
    2,  16, 16, 19, 16, 19, 22, 22, 22, 22, 22, 22, 26, 24, 26, 27,
    27, 27, 26, 26, 26, 26, 27, 27, 27, 29, 29, 29, 34, 34, 34, 29,
    29, 29, 27, 27, 29, 29, 32, 32, 34, 34, 37, 38, 37, 35, 35, 34,
    35, 38, 38, 40, 40, 40, 48, 48, 46, 46, 56, 56, 58, 69, 69, 83};

const u8 MDEC_ZIGZAG[64] = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
    12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
    35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
    58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};
// clang-format on

namespace {

constexpr u16 END_OF_BLOCK = 0xFE00;
constexpr int COARSEST = 63;
constexpr size_t HEADER_SIZE = 8;

using Block = std::array<float, 64>;

// Returns the frequencies of a block, in rows of 8.
Block transform(const Block& pixels) {
    static const auto cosines = [] {
        std::array<std::array<float, 8>, 8> table;
        for (int u = 0; u < 8; u++)
            for (int x = 0; x < 8; x++)
                table[u][x] =
                    static_cast<float>((u == 0 ? std::sqrt(0.125) : 0.5) * std::cos((2 * x + 1) * u * std::numbers::pi / 16));
        return table;
    }();
    Block rows{}, out{};
    for (int y = 0; y < 8; y++)
        for (int u = 0; u < 8; u++)
            for (int x = 0; x < 8; x++) rows[y * 8 + u] += pixels[y * 8 + x] * cosines[u][x];
    for (int v = 0; v < 8; v++)
        for (int y = 0; y < 8; y++)
            for (int u = 0; u < 8; u++) out[v * 8 + u] += rows[y * 8 + u] * cosines[v][y];
    return out;
}

// Adds the blocks of a macroblock of 16 x 16 pixels: Cr and Cb at half size, then four blocks of brightness.
void transform_macroblock(const MovieImage& image, int left, int top, std::vector<Block>& blocks) {
    Block cr{}, cb{}, y[4];
    for (int row = 0; row < 16; row++) {
        for (int column = 0; column < 16; column++) {
            const int at = std::min(top + row, image.height - 1) * image.width + std::min(left + column, image.width - 1);
            const float r = image.rgb[3 * at], g = image.rgb[3 * at + 1], b = image.rgb[3 * at + 2];
            const float brightness = 0.299f * r + 0.587f * g + 0.114f * b;
            y[row / 8 * 2 + column / 8][row % 8 * 8 + column % 8] = brightness - 128;
            const int small = row / 2 * 8 + column / 2;
            cr[small] += (r - brightness) / 1.402f / 4;
            cb[small] += (b - brightness) / 1.772f / 4;
        }
    }
    for (const Block& block : {cr, cb, y[0], y[1], y[2], y[3]}) blocks.push_back(transform(block));
}

std::vector<Block> transform_picture(const MovieImage& image) {
    std::vector<Block> blocks;
    for (int left = 0; left < image.width; left += 16)
        for (int top = 0; top < image.height; top += 16) transform_macroblock(image, left, top, blocks);
    return blocks;
}

std::vector<u16> quantize(const std::vector<Block>& blocks, int scale, int dc_step) {
    std::vector<u16> codes;
    for (const Block& block : blocks) {
        const int step = MDEC_QUANT_TABLE[0] * dc_step;
        const int dc = std::clamp(static_cast<int>(std::lround(block[0] / step)) * dc_step, -512, 512 - std::max(dc_step, 2));
        codes.push_back(static_cast<u16>(scale << 10 | (dc & 0x3FF)));
        int skipped = 0;
        for (int k = 1; k < 64; k++) {
            const long level = std::lround(8 * block[MDEC_ZIGZAG[k]] / (MDEC_QUANT_TABLE[k] * scale));
            if (level < -512 || level > 511) return {};
            if (level == 0) {
                skipped++;
                continue;
            }
            codes.push_back(static_cast<u16>(skipped << 10 | (level & 0x3FF)));
            skipped = 0;
        }
        codes.push_back(END_OF_BLOCK);
    }
    return codes;
}

// Writes bits to 16-bit units, starting with the highest bit. Each unit is little-endian.
class BitStream {
public:
    explicit BitStream(std::vector<u8>& out) : out_(out) {}
    void write(u32 value, int count) {
        for (int i = count - 1; i >= 0; i--) {
            unit_ = unit_ << 1 | (value >> i & 1);
            if (++used_ % 16 == 0) flush_unit();
        }
    }
    void finish() {
        while (used_ % 32 != 0) write(0, 1);
    }

private:
    void flush_unit() {
        out_.push_back(static_cast<u8>(unit_));
        out_.push_back(static_cast<u8>(unit_ >> 8));
    }
    std::vector<u8>& out_;
    u32 unit_ = 0, used_ = 0;
};

struct Code {
    u16 bits;
    u8 length; // 0 if there is no such code
};

// Codes for pairs of skipped zeros and a level, without the sign bit. The codes of a group share a prefix, followed by their
// position in the group.
struct LevelCodes {
    Code table[64][41] = {};
    LevelCodes() {
        struct Group {
            u8 prefix, prefix_length, index_length;
            std::vector<std::pair<u8, u8>> entries;
        };
        // clang-format off
        const Group groups[] = {
            {0b11, 2, 0, {{0, 1}}},
            {0b011, 3, 0, {{1, 1}}},
            {0b010, 3, 1, {{0, 2}, {2, 1}}},
            {0b0011, 4, 1, {{4, 1}, {3, 1}}},
            {0b00101, 5, 0, {{0, 3}}},
            {0b0001, 4, 2, {{7, 1}, {6, 1}, {1, 2}, {5, 1}}},
            {0b00001, 5, 2, {{2, 2}, {9, 1}, {0, 4}, {8, 1}}},
            {0b00100, 5, 3, {{13, 1}, {0, 6}, {12, 1}, {11, 1}, {3, 2}, {1, 3}, {0, 5}, {10, 1}}},
            {1, 7, 3, {{16, 1}, {5, 2}, {0, 7}, {2, 3}, {1, 4}, {15, 1}, {14, 1}, {4, 2}}},
            {1, 8, 4, {{0, 11}, {8, 2}, {4, 3}, {0, 10}, {2, 4}, {7, 2}, {21, 1}, {20, 1}, {0, 9}, {19, 1}, {18, 1},
                      {1, 5}, {3, 3}, {0, 8}, {6, 2}, {17, 1}}},
            {1, 9, 4, {{10, 2}, {9, 2}, {5, 3}, {3, 4}, {2, 5}, {1, 7}, {1, 6}, {0, 15}, {0, 14}, {0, 13}, {0, 12},
                      {26, 1}, {25, 1}, {24, 1}, {23, 1}, {22, 1}}},
            {1, 10, 4, {{0, 31}, {0, 30}, {0, 29}, {0, 28}, {0, 27}, {0, 26}, {0, 25}, {0, 24}, {0, 23}, {0, 22},
                      {0, 21}, {0, 20}, {0, 19}, {0, 18}, {0, 17}, {0, 16}}},
            {1, 11, 4, {{0, 40}, {0, 39}, {0, 38}, {0, 37}, {0, 36}, {0, 35}, {0, 34}, {0, 33}, {0, 32}, {1, 14},
                      {1, 13}, {1, 12}, {1, 11}, {1, 10}, {1, 9}, {1, 8}}},
            {1, 12, 4, {{1, 18}, {1, 17}, {1, 16}, {1, 15}, {6, 3}, {16, 2}, {15, 2}, {14, 2}, {13, 2}, {12, 2},
                      {11, 2}, {31, 1}, {30, 1}, {29, 1}, {28, 1}, {27, 1}}}
        };
        // clang-format on
        for (const Group& group : groups)
            for (size_t i = 0; i < group.entries.size(); i++)
                table[group.entries[i].first][group.entries[i].second] = {
                    static_cast<u16>(group.prefix << group.index_length | i),
                    static_cast<u8>(group.prefix_length + group.index_length)};
    }
};

void write_level(BitStream& out, u16 code) {
    static const LevelCodes codes;
    const int skipped = code >> 10;
    const int level = static_cast<i16>(code << 6) >> 6;
    const int size = std::abs(level);
    const Code known = size <= 40 ? codes.table[skipped][size] : Code{};
    if (known.length > 0) {
        out.write(known.bits, known.length);
        out.write(level < 0, 1);
    } else {
        out.write(0b000001, 6);
        out.write(code, 16);
    }
}

// Version 3 stores the difference from the last DC of the same kind: first how many bits it takes, then the bits.
void write_dc_step(BitStream& out, int step, bool color) {
    constexpr Code color_sizes[9] = {{0, 2}, {1, 2}, {2, 2}, {6, 3}, {14, 4}, {30, 5}, {62, 6}, {126, 7}, {254, 8}};
    constexpr Code brightness_sizes[9] = {{4, 3}, {0, 2}, {1, 2}, {5, 3}, {6, 3}, {14, 4}, {30, 5}, {62, 6}, {126, 7}};
    const int bits = std::bit_width(static_cast<u32>(std::abs(step)));
    const Code size = (color ? color_sizes : brightness_sizes)[bits];
    out.write(size.bits, size.length);
    out.write(static_cast<u32>(step < 0 ? step + (1 << bits) - 1 : step), bits);
}

} // namespace

std::vector<u16> mdec_encode_picture(const MovieImage& image, int scale, int dc_step) {
    return quantize(transform_picture(image), scale, dc_step);
}

std::vector<u8> mdec_pack_frame(std::span<const u16> codes, int scale, int version) {
    std::vector<u8> frame(HEADER_SIZE);
    const size_t words = (codes.size() + 1) / 2;
    store_le16(&frame[0], static_cast<u16>((words + 31) / 32 * 32));
    store_le16(&frame[2], 0x3800);
    store_le16(&frame[4], static_cast<u16>(scale));
    store_le16(&frame[6], static_cast<u16>(version));

    BitStream out(frame);
    int last_dc[3] = {}; // last DC values of Cr, Cb and Y
    int block = 0;       // number of the block in its macroblock, 0 to 5
    bool at_start = true;
    for (const u16 code : codes) {
        if (at_start) {
            const int kind = std::min(block, 2), dc = static_cast<i16>(code << 6) >> 6;
            if (version == 3)
                write_dc_step(out, (dc - last_dc[kind]) / 4, kind < 2);
            else
                out.write(code & 0x3FF, 10);
            last_dc[kind] = dc;
            at_start = false;
        } else if (code == END_OF_BLOCK) {
            out.write(0b10, 2);
            block = (block + 1) % 6;
            at_start = true;
        } else {
            write_level(out, code);
        }
    }
    out.write(version == 3 ? 0x3FF : 0x1FF, 10); // the end code, in place of the next DC
    out.finish();
    return frame;
}

std::vector<u8> mdec_encode_frame(const MovieImage& image, size_t max_bytes, int version) {
    const std::vector<Block> blocks = transform_picture(image);
    std::vector<u8> best;
    for (int low = 1, high = COARSEST; low <= high;) {
        const int scale = (low + high) / 2;
        const std::vector<u16> codes = quantize(blocks, scale, version == 3 ? 4 : 1);
        std::vector<u8> frame = codes.empty() ? std::vector<u8>() : mdec_pack_frame(codes, scale, version);
        const bool fits = !frame.empty() && frame.size() <= max_bytes;
        if (fits) best = std::move(frame);
        (fits ? high : low) = fits ? scale - 1 : scale + 1;
    }
    return best;
}
