// Tests the GPU's ports, display geometry, transfers and drawing lists.
#include "runtime/core/interrupts.h"
#include "runtime/gpu/dirty_rows.h"
#include "runtime/gpu/display.h"
#include "runtime/gpu/screen_colors.h"
#include "runtime/gpu/state.h"
#include "runtime/gpu/timeline.h"
#include "runtime/memory/memory.h"
#include "runtime/render/software.h"
#include "runtime/widescreen/primitives.h"
#include "tests/gpu_rig.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace gpu_rig;

namespace {

class Gpu : public testing::Test {
protected:
    void SetUp() override { start(); }
    void TearDown() override {
        gr_wide_configure(0, 0);
        gr_set_scale(1);
    }
};

constexpr u32 WHITE = 0xF8F8F8, GRAY = 0x808080;

int drawn_pixels(u16 color, int w = 64, int h = 64) {
    int count = 0;
    for (int y = 0; y < h; y++)
        for (int x = 0; x < w; x++) count += pixel(x, y) == color;
    return count;
}

// --- Ports ---

TEST_F(Gpu, StatusAfterReset) {
    gpu_write_gp1(0);
    EXPECT_EQ(gpu_read_gpustat(), 0x14800000u);
    gp0({0xE100041F, 0xE6000003});
    gpu_write_gp1(0x04000002);
    EXPECT_EQ(gpu_read_gpustat(), 0x14800000u | 0x41F | 0x1800 | 0x42000000);
}

TEST_F(Gpu, ResetKeepsThePictureButNotTheDrawingArea) {
    fill(0, 0, 16, 16, WHITE);
    gpu_write_gp1(0);
    EXPECT_EQ(pixel(15, 15), 0x7FFF);
    gp0({command(RECTANGLE, 0x0000F8), xy(0, 0), xy(16, 16)});
    EXPECT_EQ(drawn_pixels(0x001F), 1); // the drawing area is a single pixel
}

TEST_F(Gpu, AppliesTheSameSettingsAgainAfterAReset) {
    for (int i = 0; i < 2; i++) {
        gpu_write_gp1(0);
        mask_bits(true, false);
        gp0({command(RECTANGLE, WHITE), xy(0, 0), xy(1, 1)});
        EXPECT_EQ(pixel(0, 0), 0xFFFF);
        fill(0, 0, 16, 1, 0);
    }
}

TEST_F(Gpu, AnswersQueries) {
    texture_window(1, 2, 3, 4);
    draw_area(10, 20, 300, 200);
    draw_offset(-1, 5);
    const struct {
        u32 selector, answer;
    } rows[] = {{2, 1 | 2 << 5 | 3 << 10 | 4 << 15},
                {3, 20 << 10 | 10},
                {4, 200 << 10 | 300},
                {5, 5 << 11 | 0x7FF},
                {7, 2},
                {0, 2}, // selector 0 repeats the previous answer
                {8, 0}};
    for (const auto& row : rows) {
        gpu_write_gp1(0x10000000 | row.selector);
        EXPECT_EQ(gpu_read_gpuread(), row.answer) << row.selector;
    }
}

TEST_F(Gpu, RefusesUnknownCommands) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(gpu_write_gp0(0xF0000001), testing::ExitedWithCode(1), "GPU GP0 unknown command 0xF0 \\(word 0xF0000001\\)");
    EXPECT_EXIT(gpu_write_gp1(0x0A000000), testing::ExitedWithCode(1), "GPU GP1 unknown command 0x0A \\(word 0x0A000000\\)");
    gpu_write_gp1(0x09000001);
    gpu_write_gp0(0xFF000000);
    gpu_write_gp1(0x1F000000);
}

TEST_F(Gpu, ListsCanRequestAnInterrupt) {
    constexpr u32 REQUESTED = 1 << 24, LINE = 1 << IRQ_GPU;
    i_stat = 0;
    gpu_write_gp0(0x1F000000);
    EXPECT_TRUE(gpu_read_gpustat() & REQUESTED);
    EXPECT_TRUE(i_stat & LINE);
    psx_irq_acknowledge(LINE);
    gpu_write_gp0(0x1F000000);
    EXPECT_FALSE(i_stat & LINE);
    gpu_write_gp1(0x02000000);
    EXPECT_FALSE(gpu_read_gpustat() & REQUESTED);
    gpu_write_gp0(0x1F000000);
    EXPECT_TRUE(i_stat & LINE);
}

// --- Transfers ---

TEST_F(Gpu, OddTransfersEndWithTheirLastPixel) {
    gp0({0xA0000000, xy(5, 6), xy(3, 1), 0x22221111, 0x44443333});
    EXPECT_EQ(pixel(7, 6), 0x3333);
    EXPECT_EQ(pixel(8, 6), 0);
    EXPECT_EQ(g_gpu.gp0_state, u32(GP0_COMMAND));

    gp0({0xC0000000, xy(5, 6), xy(3, 1)});
    EXPECT_TRUE(gpu_read_gpustat() & 1 << 27);
    EXPECT_EQ(gpu_read_gpuread(), 0x22221111u);
    EXPECT_EQ(gpu_read_gpuread(), 0x3333u);
    EXPECT_FALSE(gpu_read_gpustat() & 1 << 27);
    EXPECT_EQ(gpu_read_gpuread(), 0x3333u);
}

TEST_F(Gpu, UploadsWrapAndRespectTheMask) {
    upload(1022, 511, 4, 2, {1, 2, 3, 4, 5, 6, 7, 8});
    EXPECT_EQ(pixel(1023, 511), 2);
    EXPECT_EQ(pixel(0, 511), 3);
    EXPECT_EQ(pixel(1, 0), 8);

    mask_bits(true, false);
    upload(10, 0, 2, 1, {1, 2});
    mask_bits(false, true);
    upload(9, 0, 4, 1, {9, 9, 9, 9});
    EXPECT_EQ(pixel(9, 0), 9);
    EXPECT_EQ(pixel(10, 0), 0x8001);
    EXPECT_EQ(pixel(12, 0), 9);
}

TEST_F(Gpu, SizeZeroIsTheWholeMemory) {
    gp0({0xA0000000, 0, 0});
    for (u32 i = 0; i < VRAM_PIXELS / 2; i++) {
        ASSERT_EQ(g_gpu.gp0_state, u32(GP0_UPLOAD));
        gpu_write_gp0(0x00010001);
    }
    EXPECT_EQ(g_gpu.gp0_state, u32(GP0_COMMAND));
    EXPECT_EQ(pixel(1023, 511), 1);
}

// At scale 2, the renderer also keeps an enlarged picture, which must contain the same pixels.
TEST_F(Gpu, AnAbortedUploadKeepsWhatArrived) {
    gr_set_scale(2);
    gp0({0xA0000000, xy(0, 0), xy(4, 4), 0x7FFF7FFF, 0x7FFF7FFF, 0x7FFF7FFF});
    gpu_write_gp1(0x01000000);
    u32 lines[4 * 4 * 4];
    gr_render_display_hires(lines, 8 * sizeof(u32), 0, 0, 4, 2);
    EXPECT_EQ(lines[7], 0xFFFFFFFF);         // end of the first row
    EXPECT_EQ(lines[2 * 8 + 3], 0xFFFFFFFF); // the second row has arrived in part
    EXPECT_EQ(lines[2 * 8 + 4], 0xFF000000);
    gp0({0x02FFFFFF, xy(16, 0), xy(16, 16)}); // the port accepts commands again
    EXPECT_EQ(pixel(16, 0), 0x7FFF);
}

TEST_F(Gpu, AnUploadContinuesAfterLoadingAState) {
    upload(1022, 0, 4, 2, {0x8001, 2, 3, 0x8004, 5, 6, 7, 8});
    mask_bits(false, true);
    gp0({0xA0000000, xy(1022, 0), xy(4, 2), 0x00120011, 0x00140013, 0x00160015});
    std::vector<u8> chip(gpu_snapshot_bytes());
    gpu_snapshot_write(chip.data());
    const u16* vram = gpu_get_vram();
    const std::vector<u16> saved(vram, vram + VRAM_PIXELS);
    EXPECT_EQ(saved[1023], 0x12);
    EXPECT_EQ(saved[VRAM_W + 1023], 0x16);
    EXPECT_EQ(saved[VRAM_W], 7); // this pixel hasn't arrived yet

    gpu_reset_state(1);
    ASSERT_TRUE(gpu_snapshot_read(chip.data(), u32(chip.size())));
    gpu_vram_snapshot_read(reinterpret_cast<const u8*>(saved.data()));
    gpu_use_renderer(GR_SOFTWARE);
    gp0({0x00180017});
    const u16 rows[2][4] = {{0x8001, 0x12, 0x13, 0x8004}, {0x15, 0x16, 0x17, 0x18}};
    for (int y = 0; y < 2; y++)
        for (int x = 0; x < 4; x++) EXPECT_EQ(pixel((1022 + x) % 1024, y), rows[y][x]) << x << "," << y;
}

// --- Drawing ---

TEST_F(Gpu, FlipsSpritesAlsoAfterLoadingAState) {
    upload(640, 0, 2, 2, {1, 2, 3, 4});
    draw_mode(page(640, 0, 2) | 3 << 12);
    std::vector<u8> chip(gpu_snapshot_bytes());
    gpu_snapshot_write(chip.data());
    draw_mode(0);
    ASSERT_TRUE(gpu_snapshot_read(chip.data(), u32(chip.size())));
    for (int first_texel : {1, 0}) { // in both cases, the chip starts with the odd texel of a pair
        gp0({command(RECTANGLE | TEXTURED | RAW, 0), xy(0, 0), uv(first_texel, 1), xy(2, 2)});
        for (int i = 0; i < 4; i++) EXPECT_EQ(pixel(i % 2, i / 2), 4 - i) << first_texel;
    }
}

TEST_F(Gpu, DithersLinesAndPolygonsThatHaveShades) {
    constexpr u32 BETWEEN = 0x0F0F0F; // a color between two of the console's shades
    const u32 texpage = page(640, 0, 2), u0 = uv(0, 0), u1 = uv(0, 0, texpage);
    upload(640, 0, 8, 1, std::vector<u16>(8, 1));
    draw_mode(texpage | 1 << 9);
    const struct {
        const char* name;
        bool dithered;
        std::vector<u32> words;
    } cases[] = {
        {"line", true, {command(LINE, BETWEEN), xy(0, 0), xy(7, 0)}},
        {"rectangle", false, {command(RECTANGLE, BETWEEN), xy(0, 0), xy(8, 8)}},
        {"sprite", false, {command(RECTANGLE | TEXTURED, WHITE), xy(0, 0), u0, xy(8, 1)}},
        {"triangle", false, {command(POLYGON, BETWEEN), xy(0, 0), xy(8, 0), xy(0, 8)}},
        {"shaded", true, {command(POLYGON | SHADED, BETWEEN), xy(0, 0), BETWEEN, xy(8, 0), BETWEEN, xy(0, 8)}},
        {"textured", true, {command(POLYGON | TEXTURED, WHITE), xy(0, 0), u0, xy(8, 0), u1, xy(0, 8), u0}},
        {"raw", false, {command(POLYGON | TEXTURED | RAW, WHITE), xy(0, 0), u0, xy(8, 0), u1, xy(0, 8), u0}},
        {"upright", true, {command(POLYGON | QUAD | TEXTURED, WHITE), xy(0, 0), u0, xy(8, 0), u1, xy(0, 8), u0, xy(8, 8), u0}},
    };
    for (const auto& [name, dithered, words] : cases) {
        fill(0, 0, 16, 16, 0);
        for (const u32 word : words) gp0_word(word);
        EXPECT_NE(pixel(0, 0), 0) << name;
        EXPECT_EQ(pixel(0, 0) != pixel(3, 0), dithered) << name;
    }
}

// If a line passes halfway between two pixels, the result depends on the end from which it is drawn.
TEST_F(Gpu, DrawsLinesFromTheLeft) {
    gp0({command(LINE, WHITE), xy(4, 0), xy(0, 2)});
    constexpr int Y[] = {2, 1, 1, 0, 0}; // as on a console
    for (int x = 0; x < 5; x++) EXPECT_EQ(pixel(x, Y[x]), 0x7FFF) << x;
}

TEST_F(Gpu, ShadesPolylinesLikeLinesAlsoAfterLoadingAState) {
    constexpr u32 FROM = 0x0F0F0F, TO = 0x35F1C6;
    draw_mode(1 << 9);
    gp0({command(LINE | SHADED, FROM), xy(0, 0), TO, xy(63, 0)});
    std::vector<u8> chip(gpu_snapshot_bytes());
    for (const u32 word : {command(POLYLINE | SHADED, FROM), xy(0, 4), TO, xy(63, 4), 0x55555555u}) {
        gp0({word});
        gpu_snapshot_write(chip.data());
        ASSERT_TRUE(gpu_snapshot_read(chip.data(), u32(chip.size())));
    }
    for (int x = 0; x < 64; x++) EXPECT_EQ(pixel(x, 4), pixel(x, 0)) << x;
}

// No matter how a quad is cut, its two triangles must not leave a gap or share a pixel.
TEST_F(Gpu, BlendsQuadsOnce) {
    const struct {
        u32 corners[4];
        int pixels;
    } quads[] = {
        {{xy(10, 10), xy(20, 10), xy(10, 20), xy(20, 20)}, 100},
        {{xy(20, 20), xy(10, 20), xy(20, 10), xy(10, 10)}, 100},
        {{xy(10, 10), xy(20, 10), xy(15, 20), xy(25, 20)}, 100},
    };
    draw_mode(page(0, 0, 0, 1));
    for (u32 shaded : {0u, u32(SHADED)})
        for (const auto& quad : quads) {
            fill(0, 0, 64, 64, 0);
            gpu_write_gp0(command(POLYGON | QUAD | SEMI | shaded, 0x080808));
            for (int i = 0; i < 4; i++) {
                if (shaded && i) gpu_write_gp0(0x080808);
                gpu_write_gp0(quad.corners[i]);
            }
            EXPECT_EQ(drawn_pixels(0x0421), quad.pixels);
            EXPECT_EQ(drawn_pixels(0), 64 * 64 - quad.pixels);
        }
}

TEST_F(Gpu, StatesMayContainVerticesFarOutsideThePicture) {
    g_ws_full_x = true;
    gp0({command(POLYLINE, WHITE), xy(-32768, 0)});
    g_ws_full_x = false;
    std::vector<u8> state(gpu_snapshot_bytes());
    gpu_snapshot_write(state.data());
    EXPECT_TRUE(gpu_snapshot_validate(state.data(), u32(state.size())));
    gpu_write_gp1(0x01000000);
}

TEST_F(Gpu, PolylinesHaveAtLeastTwoVertices) {
    gp0({command(POLYLINE, WHITE), xy(0, 0), 0x50005000}); // 0x50005000 is the second vertex, which is (0, 0), too
    EXPECT_EQ(g_gpu.gp0_state, u32(GP0_FLAT_POLYLINE));
    gp0({xy(7, 0), 0x5FFF5FFF});
    EXPECT_EQ(g_gpu.gp0_state, u32(GP0_COMMAND));
    EXPECT_EQ(drawn_pixels(0x7FFF), 8);

    gp0({command(POLYLINE | SHADED, WHITE), xy(0, 1), 0x50005000, xy(7, 1)}); // here, 0x50005000 is a color
    EXPECT_EQ(g_gpu.gp0_state, u32(GP0_SHADED_POLYLINE));
    gp0({0x50005000});
    EXPECT_EQ(g_gpu.gp0_state, u32(GP0_COMMAND));
}

// --- Display ---

struct Display {
    const char* name;
    u32 h_range, v_range, mode;
    GpuDisplayInfo expected;
};
constexpr u32 range(u32 from, u32 to, int bits) { return from | to << bits; }

TEST_F(Gpu, DisplayGeometry) {
    const u32 wide = range(0x260, 0xC60, 12), usual = range(16, 256, 10);
    const Display rows[] = {
        {"NTSC", wide, usual, 0x01, {0, 0, 320, 240, 240, 0, 0, 0, 0, 1}},
        {"PAL, NTSC lines", wide, usual, 0x09, {0, 0, 320, 237, 237, 0, 3, -25, 0, 1}},
        {"368 wide", wide, usual, 0x41, {0, 0, 364, 240, 240, 0, 0, 0, 0, 1}},
        {"no columns", range(5, 5, 12), usual, 0x02, {0, 0, 512, 240, 240, 0, 0, 0, 0, 1}},
        {"interlaced", wide, usual, 0x27, {0, 0, 640, 480, 480, 0, 0, 0, 0, 1}},
        {"no lines, nor interlaced", wide, range(20, 20, 10), 0x0D, {0, 0, 320, 240, 240, 0, 0, 0, 0, 1}},
        {"all below", wide, range(300, 400, 10), 0x01, {0, 0, 320, 0, 0, 0, 0, 0, 0, 1}},
        {"movie", wide, range(40, 200, 10), 0x11, {0, 0, 320, 160, 240, 24, 0, -16, 1, 1}},
        {"movie, cut at the top", wide, range(6, 200, 10), 0x35, {0, 0, 320, 368, 480, 0, 20, -56, 1, 1}},
    };
    for (const Display& row : rows) {
        gpu_write_gp1(0x06000000 | row.h_range);
        gpu_write_gp1(0x07000000 | row.v_range);
        gpu_write_gp1(0x08000000 | row.mode);
        GpuDisplayInfo info;
        gpu_get_display_info(&info);
        EXPECT_EQ(std::memcmp(&info, &row.expected, sizeof info), 0)
            << row.name << ": " << info.width << " x " << info.height << " in " << info.frame_height << ", offset "
            << info.content_offset << ", cut " << info.pad_top << ", center " << info.center_offset;
    }
}

TEST_F(Gpu, PicturesArePlacedAsOnATelevision) {
    const u32 usual_h = range(0x260, 0xC60, 12), usual_v = range(16, 256, 10);
    const struct {
        const char* name;
        u32 h_range, v_range, mode;
        ScreenArea area; // on a screen of 640 x 480
        i32 first_line;  // in VRAM
    } rows[] = {
        {"usual", usual_h, usual_v, 0x01, {0, 0, 640, 480}, 0},
        {"moved by the player", range(0x260 - 40, 0xC60 - 40, 12), range(8, 248, 10), 0x01, {0, 0, 640, 480}, 8},
        {"without the columns that are hidden", range(0x2E0, 0xBE0, 12), range(28, 244, 10), 0x01, {0, 0, 640, 480}, 0},
        {"narrow", range(0x360, 0xB60, 12), usual_v, 0x01, {64, 0, 512, 480}, 0},
        {"narrow, at the right", range(0x460, 0xC60, 12), usual_v, 0x01, {128, 0, 512, 480}, 0},
        {"low, at the top", usual_h, range(16, 176, 10), 0x27, {0, 0, 640, 320}, 0},
        {"low film", usual_h, range(56, 216, 10), 0x11, {0, 80, 640, 320}, 0},
        {"PAL, low among its upper 240 lines", usual_h, range(39, 239, 10), 0x09, {0, 40, 640, 400}, 0},
        {"PAL, low film below", usual_h, range(207, 307, 10), 0x19, {0, 280, 640, 200}, 0},
    };
    for (const auto& row : rows) {
        gpu_write_gp1(0x06000000 | row.h_range);
        gpu_write_gp1(0x07000000 | row.v_range);
        gpu_write_gp1(0x08000000 | row.mode);
        const ScreenArea a = gpu_place_on_screen(gpu_display_screen_part(), 640, 480);
        EXPECT_TRUE(a.x == row.area.x && a.y == row.area.y && a.w == row.area.w && a.h == row.area.h)
            << row.name << ": " << a.x << ", " << a.y << ", " << a.w << " x " << a.h;
        EXPECT_EQ(gpu_get_shown_picture().y, row.first_line) << row.name;
    }
}

u32 shown_pixel(const GpuDisplayInfo& info, u32 x, u32 y) {
    u8 r, g, b;
    gpu_display_pixel_rgb_in(gpu_get_vram(), &info, x, y, &r, &g, &b);
    return 0xFF000000 | r << 16 | g << 8 | b;
}

TEST_F(Gpu, ReadsMoviePixelsAcrossWords) {
    upload(0, 0, 4, 1, {0x2211, 0x4433, 0x6655, 0x8877});
    GpuDisplayInfo info{};
    info.is_24bit = 1;
    info.width = 640;
    info.height = info.frame_height = 1;
    EXPECT_EQ(shown_pixel(info, 0, 0), 0xFF112233u);
    EXPECT_EQ(shown_pixel(info, 1, 0), 0xFF445566u);

    // The upload fills 640 columns, which are 426 pixels of 24 bits. The rest of the line has its old content.
    gpu_write_gp1(0x08000010);
    upload(0, 0, 640, 1, std::vector<u16>(640, 0xFFFF));
    upload(600, 1, 300, 1, std::vector<u16>(300, 0xFFFF));
    fill(0, 0, 1024, 1, WHITE);
    gpu_depth24_upload_span_reset();
    upload(0, 0, 640, 1, std::vector<u16>(640, 0xFFFF));
    std::vector<u32> line(640);
    EXPECT_EQ(gpu_depth24_stage_scanout(gpu_get_vram(), &info, line.data(), 640, 8), 1u);
    EXPECT_EQ(line[425], 0xFFFFFFFFu);
    EXPECT_EQ(line[426], 0xFF000000u);
    info.x = 1023;
    gpu_depth24_stage_scanout(gpu_get_vram(), &info, line.data(), 640, 0);
    EXPECT_EQ(line[0], 0xFF000000u);
}

TEST_F(Gpu, ANewMovieHeightIsDelayedForThreeFrames) {
    gpu_write_gp1(0x08000010);
    gpu_write_gp1(0x07000000 | range(16, 256, 10));
    gpu_write_gp1(0x07000000 | range(16, 200, 10));
    for (int held : {1, 1, 1, 0}) {
        gpu_vblank_tick();
        EXPECT_EQ(gpu_depth24_present_hold_tick(), held);
    }
    for (u32 end = 199; end > 180; end--) { // the displayed part shrinks line by line
        gpu_write_gp1(0x07000000 | range(16, end, 10));
        gpu_vblank_tick();
        EXPECT_EQ(gpu_depth24_present_hold_tick(), 0) << end;
    }
}

TEST_F(Gpu, TheVerticalBlankSwitchesFields) {
    static int s_frames;
    s_frames = 0;
    gpu_set_vblank_callback([] { s_frames++; });
    gpu_write_gp1(0x08000020);
    gpu_vblank_tick();
    EXPECT_EQ(gpu_read_gpustat() & (1u << 31 | 1 << 13), 1u << 31);
    gpu_vblank_tick();
    EXPECT_EQ(gpu_read_gpustat() & (1u << 31 | 1 << 13), 1u << 13);
    EXPECT_EQ(s_frames, 2);
    gpu_set_vblank_callback(nullptr);
}

// If a guest draws without a pause, the player's window must not hang.
TEST_F(Gpu, DrawingPerFrameIsLimited) {
    const auto draw = [](u32 color) { gp0({command(RECTANGLE, color), xy(0, 0), xy(1023, 511)}); };
    for (int i = 0; i < 100; i++) draw(WHITE);
    draw(GRAY);
    EXPECT_EQ(pixel(9, 9), 0x4210) << "many times what a console manages";
    for (int i = 0; i < 100; i++) draw(WHITE);
    gpu_write_gp1(0);
    draw_area(0, 0, 1023, 511);
    draw(GRAY);
    copy(1023, 0, 9, 9, 1, 1);
    EXPECT_EQ(pixel(9, 9), 0x7FFF);
    gpu_vblank_tick();
    draw(GRAY);
    EXPECT_EQ(pixel(9, 9), 0x4210);
}

TEST_F(Gpu, WhiteIsFullWhiteOnlyInTheWindow) {
    upload(0, 0, 2, 1, {0x7FFF, 0x8010});
    const GpuDisplayInfo info{};
    u32 row[2];
    gr_render_display(row, sizeof row, 0, 0, 2, 1);
    gpu_color_scanout(row, 2);
    EXPECT_EQ(row[0], 0xFFFFFFFFu);
    EXPECT_EQ(row[1], 0xFF840000u);
    EXPECT_EQ(shown_pixel(info, 0, 0), 0xFFF8F8F8u);

    gpu_set_screen_kind(GPU_SCREEN_CRT);
    EXPECT_EQ(shown_pixel(info, 2, 0), 0xFF0D0D0Du); // black, as a television tube shows it
    gpu_color_scanout(row, 1);
    EXPECT_EQ(row[0], shown_pixel(info, 0, 0));
    gpu_set_screen_kind(7);
    EXPECT_EQ(shown_pixel(info, 0, 0), 0xFFF8F8F8u);
    int kind = 9;
    EXPECT_FALSE(screen_kind_from_name("CRT", &kind));
    EXPECT_EQ(kind, 9);
}

// --- The renderer's larger pictures ---

TEST_F(Gpu, HigherResolutionsShowTheSamePicture) {
    gr_set_scale(3);
    upload(100, 0, 2, 2, {1, 2, 3, 4});
    copy(100, 0, 110, 0, 2, 2);
    gp0({command(RECTANGLE, WHITE), xy(2, 3), xy(4, 5)});
    gp0({command(LINE, WHITE), xy(10, 3), xy(14, 9)});
    draw_mode(page(64, 0, 2));
    gp0({command(RECTANGLE | TEXTURED, GRAY), xy(20, 0), uv(36, 0), xy(2, 2)});
    std::vector<u32> native(128 * 16), larger(128 * 16 * 9);
    gr_render_display(native.data(), 128 * 4, 0, 0, 128, 16);
    EXPECT_EQ(gr_render_display_hires(larger.data(), 128 * 3 * 4, 0, 0, 128, 16), larger.size());
    for (size_t y = 0; y < 48; y++)
        for (size_t x = 0; x < 384; x++) ASSERT_EQ(larger[y * 384 + x], native[y / 3 * 128 + x / 3]) << x << ", " << y;
}

TEST_F(Gpu, PrecisePositionsAffectOnlyHigherResolutions) {
    gr_set_scale(2);
    GpuShape triangle = {.exact = true, .corner = {plain_corner(0, 0, 0x7FFF), plain_corner(4, 0), plain_corner(0, 4)}};
    for (GpuCorner& c : triangle.corner) c.exact_x = c.x * 65536 + 0x8000, c.exact_y = c.y * 65536; // half a pixel to the right
    gr_draw(triangle);
    u32 row[2 * 16];
    gr_render_display_hires(row, 16 * 4, 0, 0, 8, 1);
    EXPECT_EQ(row[0], 0xFF000000u);
    EXPECT_EQ(row[8], 0xFFFFFFFFu);
    EXPECT_EQ(pixel(0, 0), 0x7FFF);
    EXPECT_EQ(pixel(4, 0), 0);
}

TEST_F(Gpu, WideSurfacesKeepWhatIsOutsideThePicture) {
    gr_wide_configure(428, 54);
    ASSERT_TRUE(gr_wide_set_target(0));
    gr_draw_flat_rect(-10, 0, 5, 1, 0x7FFF);
    std::vector<u32> row(428);
    EXPECT_EQ(gr_render_wide_display(row.data(), 428 * 4, 0, 0, 1), 428u);
    EXPECT_EQ(row[43], 0xFF000000u);
    EXPECT_EQ(row[44], 0xFFFFFFFFu);
    EXPECT_EQ(row[49], 0xFF000000u);
    gp0({command(RECTANGLE, WHITE), xy(0, 0), xy(320, 1)}); // a screen clear reaches the margins
    gr_render_wide_display(row.data(), 428 * 4, 0, 0, 1);
    EXPECT_EQ(row[0], 0xFFFFFFFFu);
    EXPECT_EQ(row[427], 0xFFFFFFFFu);

    for (int key : {320, 640, 960}) EXPECT_TRUE(gr_wide_set_target(key));
    EXPECT_FALSE(gr_wide_set_target(5)); // there are at most four wide surfaces
    EXPECT_EQ(gr_render_wide_display(row.data(), 428 * 4, 5, 0, 1), 0u);
}

TEST_F(Gpu, FilteringBlendsNeighboringTexels) {
    upload(640, 0, 4, 1, {0x001F, 0x001F, 0x03E0, 0x03E0});
    EXPECT_EQ(gr_set_texture_filter(1), 1);
    gr_set_scale(4);
    gr_draw_textured_rect(0, 0, 4, 1, 0, 0, 0, 0, u16(page(640, 0, 2)));
    u32 row[16 * 4];
    gr_render_display_hires(row, 16 * 4, 0, 0, 4, 1);
    EXPECT_EQ(row[5], 0xFFFF0000u);
    EXPECT_NE(row[7], 0xFFFF0000u); // the filter blends red and green here
    EXPECT_EQ(row[15], 0xFF00FF00u);
    sw_set_faithful_authority(1);
    EXPECT_EQ(gr_set_texture_filter(1), 0);
    sw_set_faithful_authority(0);
    EXPECT_EQ(gr_texture_filter(), 1);
}

// The quad uses the red part of a texture, which has green parts on both sides.
TEST_F(Gpu, HigherResolutionsShowNoTexelsBesideAStretchedTexture) {
    gr_set_scale(4);
    fill(640, 0, 48, 1, 0x00F800);
    fill(656, 0, 16, 1, 0x0000F8);
    const u32 texpage = page(640, 0, 2);
    for (int w = 5; w <= 60; w++)
        for (const auto& [from, to] : {std::pair{16, 32}, {31, 15}}) { // the second pair is mirrored
            fill(0, 0, 64, 1, 0);
            gp0({command(POLYGON | QUAD | TEXTURED | RAW, 0), xy(0, 0), uv(from, 0), xy(w, 0), uv(to, 0, texpage), xy(0, 1),
                 uv(from, 0), xy(w, 1), uv(to, 0)});
            u32 fine[64 * 4 * 4];
            gr_render_display_hires(fine, 64 * 4 * 4, 0, 0, 64, 1);
            const bool on_console = std::count(gpu_get_vram(), gpu_get_vram() + w, 0x03E0);
            EXPECT_EQ(on_console, w >= 32 + (from > to)) << w; // without upscaling, pixels show the nearest texel
            EXPECT_LE(bool(std::ranges::count(fine, 0xFF00FF00)), on_console) << w;
        }
}

TEST_F(Gpu, LimitsOfATexture) {
    GpuShape triangle = {.corner = {texel_corner(0, 0, 0, 0), texel_corner(32, 0, 31, 0), texel_corner(0, 32, 0, 31)}};
    EXPECT_EQ(sw_uv_limits(triangle).u_max, 30);
    triangle.perspective = true;
    EXPECT_EQ(sw_uv_limits(triangle).u_max, 31);
    const GpuShape mirrored = {.corner = {texel_corner(0, 0, 31, 0), texel_corner(32, 0, 0, 0), texel_corner(0, 32, 31, 31)}};
    EXPECT_EQ(sw_uv_limits(mirrored).u_min, 1);
    const GpuShape rectangle = {.kind = GpuShape::RECTANGLE,
                                .corner = {texel_corner(0, 0, 0, 250), texel_corner(32, 10, 32, 260)}};
    EXPECT_EQ(sw_uv_limits(rectangle).v_max, 255); // the texture wraps around, so any row may be sampled
}

// --- Records ---

TEST_F(Gpu, DirtyRows) {
    EXPECT_EQ(gpu_vram_dirty_row_count(), 512u); // without tracking, all rows count as changed
    gpu_vram_dirty_set_tracking(1);
    gpu_vram_dirty_clear();
    EXPECT_FALSE(gpu_vram_dirty_any());
    fill(0, 510, 16, 4, WHITE); // rows 510, 511, 0 and 1
    EXPECT_EQ(gpu_vram_dirty_row_count(), 4u);
    EXPECT_EQ(gpu_vram_dirty_mask()[0], 3u);
    gp0({command(POLYGON, WHITE), xy(0, 100), xy(9, 100), xy(0, 109)});
    gp0({command(LINE, WHITE), xy(0, 200), xy(0, 202)});
    upload(0, 300, 3, 1, {1, 2, 3});
    EXPECT_EQ(gpu_vram_dirty_row_count(), 4u + 9 + 3 + 1);
    gpu_vram_dirty_mark_rows(0, 512);
    EXPECT_EQ(gpu_vram_dirty_row_count(), 512u);
    gpu_vram_dirty_set_tracking(0);
}

TEST_F(Gpu, TimelineKeepsTheLatest) {
    gpu_timeline_note(GPU_TIMELINE_FILL, 1, 2);
    EXPECT_EQ(gpu_timeline_total(), 0u); // the timeline isn't armed yet
    ASSERT_TRUE(gpu_timeline_arm());
    for (int i = 0; i < 40000; i++) gpu_timeline_note(GPU_TIMELINE_PRESENT, i, 0);
    GpuTimelineEvent event;
    EXPECT_FALSE(gpu_timeline_get(7231, &event));
    ASSERT_TRUE(gpu_timeline_get(7232, &event));
    EXPECT_EQ(event.a, 7232);
    EXPECT_FALSE(gpu_timeline_get(40000, &event));
    g_gpu_timeline_armed = false;
}

// --- Drawing lists ---

struct List {
    std::vector<u32> memory;  // the index is the address divided by 4
    std::vector<u32> words{}; // what the GPU received
    int done = -1;
    bool skip = false;
    DmaGpuLinkedList walk{};

    explicit List(std::vector<u32> m) : memory(std::move(m)) {}
    static const DmaGpuLlOps OPS;

    // Runs the list in steps of `step` cycles, and returns how many it took.
    u32 run(u32 step, u32 cap = 100) {
        words.clear();
        done = -1;
        dma_gpu_ll_start(&walk, 0, cap);
        u32 cycles = 0;
        for (; walk.active; cycles += step) dma_gpu_ll_advance(&walk, step, &OPS, this);
        return cycles;
    }
};
const DmaGpuLlOps List::OPS = {nullptr,
                               [](void* ctx, u32 addr) { return static_cast<List*>(ctx)->memory.at(addr / 4); },
                               nullptr,
                               [](void* ctx, u32, u32) { return int(!static_cast<List*>(ctx)->skip); },
                               [](void* ctx, u32, u32 word) { static_cast<List*>(ctx)->words.push_back(word); },
                               [](void* ctx, int failed) { static_cast<List*>(ctx)->done = failed; }};

TEST(GpuList, TakesACycleForEachWord) {
    List list({0x03000010, 11, 12, 13, 0x0000001C, 0, 0, 0x01FFFFFF, 14});
    EXPECT_EQ(list.run(1), 4u + 1 + 2);
    EXPECT_EQ(list.words, (std::vector<u32>{11, 12, 13, 14}));
    EXPECT_EQ(list.done, 0);
    EXPECT_EQ(list.walk.words, 7u);
    EXPECT_EQ(list.run(100), 100u);
    EXPECT_EQ(list.words.size(), 4u);
    list.skip = true;
    EXPECT_EQ(list.run(1), 7u); // skipped words take as long as others
    EXPECT_TRUE(list.words.empty());
}

TEST(GpuList, WordsTakenTogetherTakeTheSameTime) {
    List list({0x05000020, 1, 2, 3, 4, 5, 0, 0, 0x0300003C, 6, 7, 8, 0, 0, 0, 0x02FFFFFF, 9, 10}), together = list;
    DmaGpuLlOps ops = List::OPS;
    ops.on_words = [](void* ctx, u32 addr, u32 count) {
        List& l = *static_cast<List*>(ctx);
        if (addr == 0x28) return 0; // refuses these words, so that word 7 is passed on alone
        l.words.insert(l.words.end(), &l.memory[addr / 4], &l.memory[addr / 4] + count);
        return 1;
    };
    for (u32 step = 1; step <= 14; step++) {
        for (List* l : {&list, &together}) {
            l->words.clear();
            dma_gpu_ll_start(&l->walk, 0, 100);
        }
        while (list.walk.active) {
            dma_gpu_ll_advance(&list.walk, step, &List::OPS, &list);
            dma_gpu_ll_advance(&together.walk, step, &ops, &together);
            EXPECT_EQ(together.words, list.words) << step;
            EXPECT_EQ(together.walk.words, list.walk.words) << step;
            EXPECT_EQ(together.walk.active, list.walk.active) << step;
        }
    }
}

TEST(GpuList, AnEndlessListStopsAtTheLimit) {
    List list({0x00000000});
    EXPECT_EQ(list.run(1, 50), 51u);
    EXPECT_EQ(list.done, 1);
    EXPECT_EQ(list.walk.nodes, 50u);
}

TEST(GpuList, ACallbackMayStartAnotherList) {
    static List s_list({0x02FFFFFF, 1, 2, 0x01FFFFFF, 3});
    DmaGpuLlOps ops = List::OPS;
    ops.on_word = [](void* ctx, u32 addr, u32 word) {
        List::OPS.on_word(ctx, addr, word);
        if (word == 1) dma_gpu_ll_start(&s_list.walk, 12, 10);
    };
    dma_gpu_ll_start(&s_list.walk, 0, 10);
    dma_gpu_ll_advance(&s_list.walk, 100, &ops, &s_list);
    EXPECT_EQ(s_list.words, (std::vector<u32>{1, 3}));
    EXPECT_EQ(s_list.done, 0);
}

} // namespace
