// Tests precise positions on their way from the geometry engine to the GPU, and when they become invalid.
#include "runtime/precision/precision.h"

#include "runtime/gpu/gpu.h"
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"
#include "runtime/gte/gte.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 SW_T0 = 0xAC080000, SWC2_SXY2 = 0xE80E0000, MFC2_T0_SXY2 = 0x48087000;
constexpr u32 AT = 0x80010000;

u32 immediate(u32 opcode, u32 rt, u32 rs, u32 value) { return opcode << 26 | rs << 21 | rt << 16 | value; }
u32 registers(u32 function, u32 rd, u32 rs, u32 rt) { return rs << 21 | rt << 16 | rd << 11 | function; }

struct Precision : testing::Test {
    CPUState cpu{};
    void SetUp() override {
        pgxp_set_enabled(1);
        pgxp_invalidate_all();
        pgxp_set_tolerance(0.5f);
        pgxp_set_position_fallback(0);
    }
    void TearDown() override {
        pgxp_set_cpu_mode(0);
        pgxp_set_preserve_projection(0);
        pgxp_set_enabled(0);
    }
    // Projects a vertex to 100.75, 50.25, moves its position to T0, and returns that word.
    u32 vertex_in_register() {
        const u32 word = 50u << 16 | 100;
        pgxp_gte_push_sxy(100 * 65536 + 0xC000, 50 * 65536 + 0x4000, 300, word);
        psx_pgxp_cop2(&cpu, MFC2_T0_SXY2, word, 0);
        return word;
    }
    std::string vertex(u32 address, u32 word, i32 x = 100, i32 y = 50) {
        i32 px, py;
        u16 z;
        const int from = pgxp_get_precise_vertex(address, word, x, y, &px, &py, &z);
        char text[80];
        snprintf(text, sizeof text, "%d %g %g %u", from, px / 65536.0, py / 65536.0, z);
        return text;
    }
};

TEST_F(Precision, FollowsAVertexIntoADrawingList) {
    const u32 word = vertex_in_register();
    psx_pgxp_store(&cpu, SW_T0, AT, word);
    EXPECT_EQ(vertex(AT, word), "2 100.75 50.25 300");
    EXPECT_EQ(vertex(0xA0210000, word), "2 100.75 50.25 300") << "the same word in RAM's mirror";
    EXPECT_EQ(vertex(AT, word + 1, 101), "0 101 50 0") << "another word lies there now";
    EXPECT_EQ(vertex(AT + 4, word), "0 100 50 0");
    pgxp_invalidate_word(AT);
    EXPECT_EQ(vertex(AT, word), "0 100 50 0");
    psx_pgxp_cop2(&cpu, SWC2_SXY2, word, AT + 8);
    pgxp_invalidate_all();
    EXPECT_EQ(vertex(AT + 8, word), "0 100 50 0");
}

// A busy scene fills the table of positions within seconds. Old positions are then overwritten, unless they are still in use.
TEST_F(Precision, KeepsPositionsThatAreUsedEveryFrame) {
    const u32 word = vertex_in_register();
    psx_pgxp_store(&cpu, SW_T0, AT, word);
    psx_pgxp_store(&cpu, SW_T0, AT + 4, word);
    for (int frame = 0; frame < 100; frame++) {
        for (u32 i = 0; i < 5000; i++) pgxp_gte_push_sxy(i32(i << 16), 0, 500, i);
        ASSERT_EQ(vertex(AT, word), "2 100.75 50.25 300") << frame;
    }
    EXPECT_EQ(vertex(AT + 4, word), "0 100 50 0");
}

// The engine rounds down, so any position within the pixel is valid. Corrected positions may be up to half a pixel outside.
TEST_F(Precision, ToleranceBeginsAtThePixelsEdge) {
    pgxp_set_preserve_projection(1);
    const struct {
        double x;
        const char* answer;
    } cases[] = {{100, "2 100 50 300"},   {100.9375, "2 100.938 50 300"}, {101.5, "2 101.5 50 300"},
                 {99.5, "2 99.5 50 300"}, {101.75, "0 100 50 300"},       {99.25, "0 100 50 300"}};
    for (const auto& c : cases) {
        const u32 word = 50u << 16 | 100;
        pgxp_gte_push_sxy(i32(c.x * 65536), 50 * 65536, 300, word);
        psx_pgxp_cop2(&cpu, SWC2_SXY2, word, AT);
        EXPECT_EQ(vertex(AT, word), c.answer);
    }
}

// In the next frame, another vertex may have the same position. But a list may also be drawn some frames after it was made.
TEST_F(Precision, PositionsAreRememberedForAFewFrames) {
    gte_geometry_correction_set(1);
    pgxp_set_position_fallback(1);
    const auto project = [&](u32 x) {
        for (u32 reg : {0u, 2u, 4u}) gte_write_ctrl(&cpu, reg, 4096);
        gte_write_ctrl(&cpu, 7, 1000);
        gte_write_ctrl(&cpu, 26, 500);
        gte_write_data(&cpu, 0, x);
        gte_execute(&cpu, 0x0180001);
    };
    constexpr u32 NOWHERE = 0xFFFFFFFF;
    project(201);
    EXPECT_EQ(vertex(NOWHERE, 100, 100, 0), "1 100.5 0 0");
    project(200);
    EXPECT_EQ(vertex(NOWHERE, 100, 100, 0), "0 100 0 0") << "two in one frame";
    g_frame_count++;
    project(201);
    g_frame_count += 4;
    EXPECT_EQ(vertex(NOWHERE, 100, 100, 0), "1 100.5 0 0");
    g_frame_count++;
    EXPECT_EQ(vertex(NOWHERE, 100, 100, 0), "0 100 0 0");
    gte_geometry_correction_set(0);
}

TEST_F(Precision, FollowsVerticesThroughInstructions) {
    const u32 word = vertex_in_register();
    struct Case {
        const char* what;
        bool cpu_mode;
        u32 instruction, result, other;
        const char* left;
    };
    const u32 t1 = 9, t0 = 8;
    const Case cases[] = {
        {"move", false, registers(FN_ADDU, t1, t0, 0), word, 0, "2 100.75 50.25 300"},
        {"a flag beside x", false, immediate(OP_ORI, t1, t0, 0x800), word | 0x800, 0, "2 100.75 50.25 300"},
        {"added, unseen", false, immediate(OP_ADDIU, t1, t0, 0), word, 0, "2 100.75 50.25 300"},
        {"compared", false, registers(FN_SLT, t1, t0, 0), word, 0, "0 100 50 0"},
        {"both halves moved", true, registers(FN_ADDU, t1, t0, 10), word, 0, "2 100.75 50.25 300"},
    };
    for (const Case& c : cases) {
        pgxp_set_cpu_mode(c.cpu_mode);
        vertex_in_register();
        psx_pgxp_alu(&cpu, c.instruction, c.result, word, c.other);
        psx_pgxp_store(&cpu, SW_T0 + (1 << 16), AT, c.result);
        EXPECT_EQ(vertex(AT, c.result), c.left) << c.what;
    }
}

TEST_F(Precision, FollowsSumsInCpuMode) {
    pgxp_set_cpu_mode(1);
    const u32 word = vertex_in_register(), moved = word + 7;
    psx_pgxp_alu(&cpu, immediate(OP_ADDIU, 8, 8, 7), moved, word, 0);
    psx_pgxp_store(&cpu, SW_T0, AT, moved);
    EXPECT_EQ(vertex(AT, moved, 107), "2 107.75 50.25 300");
    // The guest loads x alone as a halfword, divides it by two, and stores it as a halfword.
    psx_pgxp_load(&cpu, OP_LH << 26 | 8 << 16, AT, 107);
    psx_pgxp_alu(&cpu, registers(FN_SRA, 9, 0, 8) | 1 << 6, 53, 107, 1);
    psx_pgxp_store(&cpu, OP_SH << 26 | 9 << 16, AT, 53);
    EXPECT_EQ(vertex(AT, 50u << 16 | 53, 53), "2 53.875 50.25 0");
}

TEST_F(Precision, IsRestoredByACheckpoint) {
    const u32 word = vertex_in_register();
    psx_pgxp_store(&cpu, SW_T0, AT, word);
    pgxp_checkpoint_begin();
    pgxp_invalidate_word(AT);
    psx_pgxp_store(&cpu, SW_T0, AT + 4, word);
    pgxp_invalidate_all();
    pgxp_checkpoint_rollback();
    EXPECT_EQ(vertex(AT, word), "2 100.75 50.25 300");
    EXPECT_EQ(vertex(AT + 4, word), "0 100 50 0");
}

TEST_F(Precision, ProjectionRecordsFractionsWithoutChangingTheResult) {
    constexpr u32 RTPS = 0x0180001;
    const auto run = [](bool precise) {
        CPUState c{};
        pgxp_set_enabled(precise);
        const u32 ctrl[][2] = {{0, 4096}, {2, 4096}, {4, 4096}, {7, 1000}, {24, 160 << 16}, {25, 120 << 16}, {26, 300}};
        for (auto [reg, value] : ctrl) gte_write_ctrl(&c, reg, value);
        gte_write_data(&c, 0, 33u << 16 | 77);
        gte_write_data(&c, 1, 21);
        gte_execute(&c, RTPS);
        return c;
    };
    const CPUState plain = run(false), noted = run(true);
    EXPECT_EQ(memcmp(plain.gte_data, noted.gte_data, sizeof plain.gte_data), 0);
    i32 x, y;
    ASSERT_TRUE(pgxp_get_gte_sxy(2, &x, &y));
    EXPECT_NEAR(x / 65536.0, 160 + 300 * 77 / 1021.0, 0.01);
    EXPECT_NEAR(y / 65536.0, 120 + 300 * 33 / 1021.0, 0.01);
}

TEST_F(Precision, WiderScreensSqueezeTowardTheMiddle) {
    CPUState c{};
    for (u32 reg : {0u, 2u, 4u}) gte_write_ctrl(&c, reg, 4096);
    gte_write_ctrl(&c, 7, 1000);
    gte_write_ctrl(&c, 26, 1000);
    gte_write_data(&c, 0, 100);
    const auto x = [&] {
        gte_execute(&c, 0x0180001);
        return i16(gte_read_data(&c, 14));
    };
    EXPECT_EQ(x(), 100);
    gte_set_display_aspect(16, 9);
    EXPECT_EQ(x(), 75);
    gte_ws_set_suppress(1);
    EXPECT_EQ(x(), 100) << "beyond the threshold";
    gte_ws_set_suppress(0);
    gte_set_display_aspect(4, 3);
    EXPECT_EQ(x(), 100);
}

TEST(PrecisionSession, CombinesEnvironmentModsAndSettings) {
    PGXPSessionConfig config = {1, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    PGXPSessionResult r;
    psx_pgxp_session_arm(&r, &config, nullptr);
    EXPECT_EQ(r.geometry_correction, 1);
    EXPECT_EQ(r.culling, 0);
    pgxp_mod_request(1, 1, 1);
    psx_pgxp_session_arm(&r, &config, nullptr);
    EXPECT_TRUE(r.perspective_texturing && r.cpu_mode && r.culling);
    setenv("PSX_GEOMETRY_CORRECTION", "", 1);
    psx_pgxp_session_arm(&r, &config, nullptr);
    EXPECT_EQ(r.geometry_correction, 0);
    unsetenv("PSX_GEOMETRY_CORRECTION");
    config.mod_only = 1;
    psx_pgxp_session_arm(&r, &config, nullptr);
    EXPECT_FALSE(r.geometry_correction || r.perspective_texturing || r.cpu_mode || r.culling);
    EXPECT_FALSE(pgxp_enabled());
}

} // namespace
