// Tests the movie decoder: its registers, the conversion of codes to pixels, and whole pictures compared with their originals.
#include "common/bytes.h"
#include "runtime/core/cycles.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/mdec/mdec_local.h"
#include "tests/mdec_rig.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

using namespace mdec_rig;

namespace {

TEST(MdecPaths, VectorCodeGivesTheSamePixelsAsPlainCode) { EXPECT_TRUE(mdec_paths_agree(MDEC_FAST, MDEC_PLAIN)); }

TEST(MdecPaths, DisagreementIsNoticed) {
    MdecPaths broken = MDEC_PLAIN;
    broken.color = [](const MdecBlock* blocks, MdecPixelFormat format, u8* out) {
        MDEC_PLAIN.color(blocks, format, out);
        out[17] ^= 1;
    };
    EXPECT_FALSE(mdec_paths_agree(broken, MDEC_PLAIN));
    broken = MDEC_PLAIN;
    broken.transform = [](MdecBlock& block, const MdecBlock& matrix, bool dc_only) {
        MDEC_PLAIN.transform(block, matrix, dc_only);
        block.v[63] ^= dc_only;
    };
    EXPECT_FALSE(mdec_paths_agree(broken, MDEC_PLAIN));
}

TEST(MdecStatus, FollowsCommandsAndControl) {
    mdec_init();
    EXPECT_EQ(status(), 0x8604FFFFu); // the output is empty and has 15 bits
    mdec_write(CONTROL, 0xE0000000);  // resets the decoder and enables both DMA requests
    EXPECT_EQ(status(), 0x9604FFFFu);

    mdec_write(CONTROL, 0x80000000);
    mdec_write(DATA, 0x60000000);
    EXPECT_EQ(status(), 0xA004001Fu); // busy, waiting for 32 words
    for (int i = 0; i < 32; i++) mdec_write(DATA, 0);
    EXPECT_EQ(status(), 0x8004FFFFu);

    mdec_write(DATA, 0x38000000); // decodes no words
    EXPECT_EQ(status(), 0x8604FFFFu);
    mdec_write(DATA, 0xE6000000); // there is no such command, but its output format is used
    EXPECT_EQ(status(), 0x8184FFFFu);
}

TEST(MdecStatus, OutputBlocksInput) {
    mdec_init();
    mdec_write(CONTROL, 0x60000000);
    send(DECODE_24, std::vector<u16>(12, END_OF_BLOCK)); // before the first block, these codes are only padding
    EXPECT_EQ(status(), 0x9404FFFFu);

    send(DECODE_24, flat_macroblock(0, 0, 0));
    EXPECT_EQ(status(), 0x6C04FFFFu);
    const u8 word[4] = {};
    EXPECT_EQ(mdec_dma_write_words(word, 1), 0u);
    EXPECT_EQ(mdec_dma_write_run(), 0u);
    for (int i = 0; i < 192; i++) {
        EXPECT_EQ(mdec_dma_read_run(), 192u - u32(i));
        EXPECT_EQ(mdec_read(DATA), 0x80808080u);
    }
    EXPECT_EQ(mdec_dma_read_run(), 0u);
    EXPECT_EQ(status(), 0x9404FFFFu);
    EXPECT_EQ(mdec_read(DATA), 0u); // there is no data
}

TEST(MdecCommands, WorkTheSameHoweverTheirWordsArrive) {
    // Sends two commands and the start of a third in one piece, and then the rest. Single words must have the same result.
    std::vector<u32> words = {0x40000001};
    for (u32 i = 0; i < 32; i++) words.push_back(0x01010101 * (i % 7 + 1));
    words.push_back(0x60000000);
    for (u32 i = 0; i < 32; i++) words.push_back(0x10002000 + i * 0x01230321);
    const std::vector<u16> codes = flat_macroblock(90, -20, 33);
    words.push_back(0x30000000 | u32(codes.size() / 2));
    for (size_t i = 0; i < codes.size(); i += 2) words.push_back(codes[i] | u32(codes[i + 1]) << 16);

    mdec_init();
    for (u32 word : words) mdec_dma_write_word(word);
    const std::vector<u8> expected = receive();
    ASSERT_EQ(expected.size(), 768u);

    for (u32 cut : {1u, 40u, 70u}) {
        mdec_init();
        const u8* bytes = reinterpret_cast<const u8*>(words.data());
        EXPECT_EQ(mdec_dma_write_words(bytes, cut), cut);
        EXPECT_EQ(mdec_dma_write_words(bytes + 4 * cut, u32(words.size()) - cut), words.size() - cut);
        EXPECT_EQ(receive(), expected) << cut;
    }
}

TEST(MdecCodes, EndWhereTheInputOrTheBlockEnds) {
    struct Case {
        const char* name;
        std::vector<u16> codes;
        size_t gray_blocks;
        u8 first, last; // first and last pixel
    };
    const u16 dc = 1 << 10 | 64;
    const Case cases[] = {
        {"plain", {dc, END_OF_BLOCK}, 1, 0x90, 0x90},
        {"filled up before and after", {END_OF_BLOCK, END_OF_BLOCK, dc, END_OF_BLOCK}, 1, 0x90, 0x90},
        {"a run beyond the last coefficient", {dc, 63 << 10 | 5, dc, END_OF_BLOCK}, 2, 0x90, 0x90},
        {"the last coefficient ends the block", {dc, 62 << 10, dc, END_OF_BLOCK}, 2, 0x90, 0x90},
        {"no end", {dc, 0}, 1, 0x90, 0x90},
    };
    for (const Case& c : cases) {
        set_up();
        send(DECODE_8, c.codes);
        const std::vector<u8> pixels = receive();
        ASSERT_EQ(pixels.size(), 64 * c.gray_blocks) << c.name;
        EXPECT_EQ(pixels.front(), c.first) << c.name;
        EXPECT_EQ(pixels.back(), c.last) << c.name;
    }
    // If a macroblock lacks one of its blocks, there is no output.
    set_up();
    std::vector<u16> five = flat_macroblock(0, 0, 0);
    five.resize(10);
    send(DECODE_24, five);
    EXPECT_EQ(mdec_dma_read_run(), 0u);
    EXPECT_EQ(mdec_report().result, 7u);
}

TEST(MdecCodes, GrayPixelsHaveEightOrFourBits) {
    const struct {
        u32 command;
        int level; // eight times the sample
        size_t bytes;
        u8 pixels;
    } cases[] = {{DECODE_8, 8 * 16, 64, 0x90},
                 {DECODE_4, 8 * 16, 32, 0x99},
                 {DECODE_4, 8 * 8, 32, 0x99},
                 {DECODE_4, 8 * 7, 32, 0x88},
                 {DECODE_4, 8 * 63, 32, 0xCC},
                 {DECODE_4 | OUTPUT_SIGNED, -8 * 16, 32, 0xFF},
                 {DECODE_8 | OUTPUT_SIGNED, -8 * 16, 64, 0xF0}};
    for (auto& c : cases) {
        set_up();
        send(c.command, {u16(1 << 10 | (c.level / 2 & 0x3FF)), END_OF_BLOCK});
        EXPECT_EQ(receive(), std::vector<u8>(c.bytes, c.pixels)) << std::hex << c.command << " " << c.level;
    }
}

TEST(MdecCodes, LargestCommandFits) {
    for (u32 command : {DECODE_8, DECODE_15, DECODE_24}) {
        set_up();
        std::vector<u16> codes(MDEC_MAX_CODES, END_OF_BLOCK);
        for (size_t i = 0; i < codes.size(); i += 2) codes[i] = 0;
        send(command, codes);
        const size_t bytes = receive().size();
        EXPECT_EQ(bytes, command == DECODE_8    ? MDEC_MAX_CODES / 2 * 64
                         : command == DECODE_15 ? MDEC_MAX_CODES / 12 * 512
                                                : MDEC_MAX_CODES / 12 * 768);
    }
}

TEST(MdecColor, ChannelsClampAndWrapLikeTheChip) {
    struct Case {
        int y, cr, cb;
        u8 r, b;
    };
    const Case cases[] = {
        {0, 0, 0, 128, 128}, {100, 50, 0, 255, 228}, {127, 127, 0, 0, 255}, {-128, 0, -128, 0, 255}, {0, 0, -128, 128, 0},
    };
    for (const MdecPaths& paths : {MDEC_PLAIN, MDEC_FAST}) {
        for (const Case& c : cases) {
            MdecBlock blocks[MDEC_BLOCKS];
            for (int i = 0; i < MDEC_BLOCKS; i++)
                std::fill_n(blocks[i].v, 64, i16(i == MDEC_CR ? c.cr : i == MDEC_CB ? c.cb : c.y));
            u8 pixels[768];
            paths.color(blocks, {true, false, false}, pixels);
            EXPECT_EQ(pixels[0], c.r) << c.y << " " << c.cr << " " << c.cb;
            EXPECT_EQ(pixels[767], c.b) << c.y << " " << c.cr << " " << c.cb;
        }
    }
}

TEST(MdecPictures, AreDecodedAlmostExactly) {
    struct Case {
        u32 command;
        double least_db;
    };
    const Picture picture = test_picture(320, 240);
    const std::vector<u16> codes = encode(picture, 1);
    ASSERT_FALSE(codes.empty());
    for (const MdecPaths& paths : {MDEC_PLAIN, MDEC_FAST}) {
        for (const Case& c : {Case{DECODE_24, 38}, {DECODE_24 | OUTPUT_SIGNED, 38}, {DECODE_15, 35}}) {
            set_up();
            g_mdec_paths = paths;
            send(c.command, codes);
            const Picture decoded = arrange(receive(), c.command, picture.width, picture.height);
            EXPECT_GT(psnr(picture, decoded), c.least_db) << std::hex << c.command;
        }
    }
}

TEST(MdecPictures, ReachTheProcessorInBlocksOfEightByEight) {
    const std::vector<u16> codes = encode(test_picture(32, 32), 1);
    for (const u32 command : {DECODE_24, DECODE_15}) {
        const size_t line = command == DECODE_24 ? 8 * 3 : 8 * 2;
        set_up();
        send(command, codes);
        const std::vector<u8> rows = receive();
        std::vector<u8> blocks;
        for (size_t macroblock = 0; macroblock < rows.size(); macroblock += 32 * line)
            for (const size_t corner : {size_t{0}, line, 16 * line, 17 * line})
                for (size_t y = 0; y < 8; y++)
                    blocks.insert(blocks.end(), &rows[macroblock + corner + 2 * y * line],
                                  &rows[macroblock + corner + 2 * y * line] + line);
        send(command, codes);
        std::vector<u8> fetched(blocks.size());
        for (size_t at = 0; at < fetched.size(); at += 4) store_le32(&fetched[at], mdec_read(DATA));
        EXPECT_TRUE(fetched == blocks) << std::hex << command;
        EXPECT_EQ(mdec_dma_read_run(), 0u);
    }
}

TEST(MdecActivity, DetectsAPlayingMovie) {
    psx_cycle_count = 1000000;
    set_up();
    EXPECT_FALSE(mdec_recently_active(1000));
    send(DECODE_8, {0, END_OF_BLOCK}); // gray pictures don't count as a movie
    EXPECT_EQ(mdec_color_age_cycles(), -1);
    receive();
    send(DECODE_24, flat_macroblock(0, 0, 0));
    EXPECT_EQ(mdec_get_decode_count(), 2u);
    psx_cycle_count += 2 * 338688 + 169344;
    EXPECT_TRUE(mdec_recently_active(2));
    psx_cycle_count += 1;
    EXPECT_FALSE(mdec_recently_active(2));
    EXPECT_EQ(mdec_color_age_cycles(), 2 * 338688 + 169344 + 1);
    psx_cycle_count = 0; // the clock goes back, as after loading an older state
    EXPECT_FALSE(mdec_recently_active(1000));
}

} // namespace
