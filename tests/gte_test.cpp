// Tests parts of the geometry engine that the commands recorded from a console (gte_vectors_test) don't cover.
#include "runtime/gte/enhancements.h"
#include "runtime/gte/gte.h"
#include "tests/temp_folder.h"

#include <gtest/gtest.h>

#include <fstream>

namespace {

TEST(GteRegisters, ReadBackAsOnTheConsole) {
    struct Case {
        u32 written, value, read, expected;
    };
    const Case data[] = {
        {9, 0x00018000, 9, 0xFFFF8000}, // 16 bits, signed
        {9, 0x00018000, 28, 0},         // negative light is black
        {7, 0xFFFF8000, 7, 0x8000},     // 16 bits, unsigned
        {28, 0x7FFF, 11, 0xF80},        // a color spreads over IR1..IR3
        {28, 0xFFFF7FFF, 29, 0x7FFF},
        {29, 0x1234, 29, 0}, // read only
        {30, 0xFFFFFFFF, 31, 32},
        {30, 0x00FFFFFF, 31, 8},
        {30, 0x80000000, 31, 1},
        {31, 5, 31, 32},
        {32, 1, 32, 0}, // no such register
    };
    for (const Case& c : data) {
        CPUState cpu{};
        gte_write_data(&cpu, 30, 0);
        gte_write_data(&cpu, c.written, c.value);
        EXPECT_EQ(gte_read_data(&cpu, c.read), c.expected) << c.written << " <- " << std::hex << c.value;
    }
    const Case ctrl[] = {
        {31, 0xFFFFFFFF, 31, 0xFFFFF000}, {31, 0x00001000, 31, 0x00001000},
        {31, 0x00002000, 31, 0x80002000}, // the summary bit is computed from the others
        {26, 0x8000, 26, 0xFFFF8000},     // the plane's distance is unsigned, but is read back as if it were signed
        {0, 0x12348000, 0, 0x12348000},   {32, 1, 32, 0},
    };
    for (const Case& c : ctrl) {
        CPUState cpu{};
        gte_write_ctrl(&cpu, c.written, c.value);
        EXPECT_EQ(gte_read_ctrl(&cpu, c.read), c.expected) << c.written << " <- " << std::hex << c.value;
    }
}

TEST(GteRegisters, ScreenPositionsFormAQueue) {
    CPUState cpu{};
    for (u32 value : {1u, 2u, 3u}) gte_write_data(&cpu, 15, value);
    for (u32 i = 0; i < 4; i++) EXPECT_EQ(gte_read_data(&cpu, 12 + i), std::min(i + 1, 3u));
}

TEST(GteRegisters, RestoredStateBecomesCanonical) {
    CPUState cpu{};
    for (u32 i = 0; i < 32; i++) cpu.gte_data[i] = cpu.gte_ctrl[i] = 0x89ABCDEF + i;
    CPUState written{};
    for (u32 i = 0; i < 32; i++) {
        if (i != 15 && i != 28) gte_write_data(&written, i, cpu.gte_data[i]);
        gte_write_ctrl(&written, i, cpu.gte_ctrl[i]);
    }
    gte_canonicalize_cpu_state(&cpu);
    for (u32 i = 0; i < 32; i++) {
        EXPECT_EQ(cpu.gte_data[i], gte_read_data(&written, i)) << i;
        EXPECT_EQ(cpu.gte_ctrl[i], gte_read_ctrl(&written, i)) << i;
    }
}

TEST(GteCommands, UnknownOnesOnlyClearTheFlags) {
    CPUState cpu{};
    for (u32 i = 0; i < 15; i++) gte_write_data(&cpu, i, 0x01010101 * i);
    gte_write_ctrl(&cpu, 31, 0x7FFFF000);
    const CPUState before = cpu;
    psx_hle_gte_execute(&cpu, 0x3A);
    EXPECT_EQ(0, memcmp(before.gte_data, cpu.gte_data, sizeof cpu.gte_data));
    EXPECT_EQ(gte_read_ctrl(&cpu, 31), 0u);
}

// Returns the screen column of a vertex that is 100 units to the right.
i16 projected_column() {
    CPUState cpu{};
    gte_write_ctrl(&cpu, 0, 0x1000);
    gte_write_ctrl(&cpu, 2, 0x1000);
    gte_write_ctrl(&cpu, 4, 0x1000);
    gte_write_ctrl(&cpu, 26, 200);
    gte_write_data(&cpu, 0, 100);
    gte_write_data(&cpu, 1, 200);
    psx_hle_gte_execute(&cpu, 0x0180001);
    return i16(gte_read_data(&cpu, 14));
}

TEST(GteFieldOfView, ScalesTheDistanceToTheScreen) {
    struct Case {
        int num, den;
        i16 column;
    };
    for (const Case& c : {Case{1, 1, 100}, {1000, 2000, 50}, {1000, 500, 200}, {0, 1, 100}, {1, -1, 100}}) {
        gte_set_fov_scale(c.num, c.den);
        EXPECT_NEAR(projected_column(), c.column, 1) << c.num << "/" << c.den;
    }
    gte_set_fov_scale(1, 1);
}

// If the source of a corner isn't found, the corner's triangle is left behind in generated pictures.
TEST(GteSources, UpToFourAreFoundAtOnePosition) {
    gte_fg_source_set(1);
    CPUState cpu{};
    gte_write_ctrl(&cpu, 26, 200);
    int depth = 0;
    for (int things : {1, 2, 3, 4, 0}) { // if there are more than four sources, none is returned
        gte_write_ctrl(&cpu, 7, u32(depth += 1000));
        psx_hle_gte_execute(&cpu, 0x0180001);
        GteSourceRecord found[GTE_SOURCES_AT_PLACE];
        EXPECT_EQ(gte_fg_source_lookup(gte_read_data(&cpu, 14), found), things) << depth;
    }
    gte_fg_source_set(0);
}

TEST(GteFieldOfView, IsReadFromTheTitlesConfiguration) {
    struct Case {
        const char* text;
        double scale;
        const char* complaint;
    };
    const Case cases[] = {
        {"[video]\nfov_scale = 8.0", 8, ""},
        {"[video]\nfov_scale = 2", 2, ""},
        {"[video]\n", 1, ""},
        {"[audio]\nfov_scale = 3", 1, ""},
        {"video = 3", 1, ""},
        {"[video]\nfov_scale = 8.5", 1, "(must be > 0 and <= 8)"},
        {"[video]\nfov_scale = 0", 1, "(must be > 0 and <= 8)"},
        {"[video]\nfov_scale = nan", 1, "(must be > 0 and <= 8)"},
        {"[video]\nfov_scale = \"2\"", 1, "(must be a number)"},
        {"[video\n", 1, "psxtovel: [video] fov_scale ignored ("},
    };
    const TempFolder folder;
    const std::filesystem::path file = folder.path / "title.toml";
    for (const Case& c : cases) {
        std::ofstream(file, std::ios::trunc) << c.text;
        testing::internal::CaptureStderr();
        EXPECT_EQ(psx_projection_scale_load_config(file), c.scale) << c.text;
        const std::string said = testing::internal::GetCapturedStderr();
        EXPECT_NE(said.find(c.complaint), std::string::npos) << c.text << "\n" << said;
        EXPECT_EQ(said.empty(), !*c.complaint) << c.text << "\n" << said;
    }
    std::filesystem::remove(file);
    testing::internal::CaptureStderr();
    EXPECT_EQ(psx_projection_scale_load_config(file), 1.0);
    EXPECT_FALSE(testing::internal::GetCapturedStderr().empty());
}

} // namespace
