// Tests the widescreen engine: how much wider the picture gets, how the guest's comparisons change, and where the HUD goes.
#include "runtime/core/events.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/precise.h"
#include "runtime/gpu/state.h"
#include "runtime/gte/enhancements.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/memory.h"
#include "runtime/netplay/netplay.h"
#include "runtime/render/backend.h"
#include "runtime/render/wide_rules.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/columns.h"
#include "runtime/widescreen/cull.h"
#include "runtime/widescreen/diagnostics.h"
#include "runtime/widescreen/surface.h"
#include "runtime/widescreen/ui_groups.h"
#include "runtime/widescreen/views_local.h"
#include "runtime/window/picture.h"

#include <cmath>
#include <gtest/gtest.h>
#include <map>

namespace {

enum : u32 { PACKET = 0x80010000 };

class Widescreen : public testing::Test {
protected:
    void SetUp() override {
        gpu_init();
        gpu_write_gp1(0x03000000);
        gpu_write_gp1(0x08000001); // 320 x 240
        gpu_write_gp1(0x06000000 | 608 | 3168 << 12);
        g_frame_count = 5000;
        g_ws = {};
        gpu_reset_state(0);
        gpu_write_gp1(0x03000000);
        gpu_write_gp1(0x08000001);
        gpu_write_gp1(0x06000000 | 608 | 3168 << 12);
        gpu_write_gp0(0xE3000000);
        gpu_write_gp0(0xE4000000 | 239 << 10 | 319);
        gpu_ws_set_full_2d(1); // every scene is wide
    }
    void TearDown() override {
        for (const u32 word : {0x02000000u, 0u, 240u << 16 | 320}) gpu_write_gp0(word); // clears the screen
        gpu_ws_configure(4, 3, 0, 0, WS_OFF);
        gpu_ws_set_view_anchor(0, 0, 0, 0);
    }
    // Puts a packet into memory, and into the GPU's buffer as if the GPU were drawing it.
    static void put_packet(std::initializer_list<u32> words) {
        u32 address = PACKET + 4;
        psx_host_write_word(PACKET, u32(words.size()) << 24 | 0xFFFFFF);
        g_gpu.gp0_cmd_source_addr = address;
        g_gpu.gp0_words_needed = i32(words.size());
        std::copy(words.begin(), words.end(), g_gpu.gp0_cmd_buf);
        for (u32 word : words) psx_host_write_word(address, word), address += 4;
    }
};

TEST_F(Widescreen, MarginDependsOnAspectAndMode) {
    const struct {
        int num, den, mode, margin;
    } cases[] = {{16, 9, WS_RATIO, 53}, {21, 9, WS_RATIO, 120},      {16, 10, WS_RATIO, 32},       {5, 4, WS_RATIO, -9},
                 {0, 0, WS_RATIO, 0},   {16, 9, WS_NATIVE_WIDE, 53}, {21, 9, WS_NATIVE_WIDE, 120}, {16, 9, WS_OFF, 0}};
    for (const auto& c : cases) {
        gpu_ws_configure(c.num, c.den, 0, 0, c.mode);
        EXPECT_EQ(psx_ws_x_margin(), c.margin) << c.num << ':' << c.den << ' ' << c.mode;
    }
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    gpu_ws_set_cull_guard_pixels(8);
    gpu_ws_set_activation_guard_pixels(4);
    EXPECT_EQ(psx_ws_x_margin(), 61);
    EXPECT_EQ(psx_ws_activation_margin(), 65);
    gpu_ws_set_margin_override(0);
    EXPECT_EQ(psx_ws_activation_margin(), 0);
    gpu_ws_set_margin_override(-1);
    gpu_ws_set_local_view_only(1);
    EXPECT_EQ(psx_ws_x_margin(), 0);
}

TEST_F(Widescreen, ScenesWithout3DStayNarrow) {
    gpu_ws_set_full_2d(0);
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    EXPECT_TRUE(gpu_ws_present_native_43());
    gpu_ws_set_gte_game_mode(1);
    psx_ws_note_gte_project(3);
    g_frame_count += 45;
    EXPECT_FALSE(gpu_ws_present_native_43());
    g_frame_count++;
    EXPECT_TRUE(gpu_ws_present_native_43());
    psx_ws_note_gte_project(3);
    EXPECT_FALSE(gpu_ws_present_native_43());
    gpu_ws_set_native_scene_predicate([] { return 1; });
    EXPECT_TRUE(gpu_ws_present_native_43());
    gpu_ws_set_native_scene_predicate(nullptr);
    gpu_write_gp1(0x08000011); // 24-bit: a movie
    EXPECT_TRUE(gpu_ws_present_native_43());
}

// A painted room was made for the console's screen, and the figures in it have to fit. If there is a ground in front of the
// painting, it is a sky, even if the camera looks up.
TEST_F(Widescreen, PaintedRoomsStayNarrow) {
    gpu_ws_set_full_2d(0);
    gpu_ws_set_gte_game_mode(1);
    constexpr u32 WIDTH = 320, FIGURE = 60, LOADING = 60;
    const auto send = [](std::initializer_list<u32> words) {
        for (const u32 word : words) gpu_write_gp0(word);
    };
    for (const int mode : {WS_RATIO, WS_NATIVE_WIDE}) {
        gpu_ws_configure(16, 9, 0, 0, mode);
        const auto show = [&](bool painted, u32 scene) { // `scene` is the width of the foreground
            psx_ws_note_gte_project(3);
            send({0x02000000, 0, 240 << 16 | WIDTH});
            for (u32 x = 0; painted && x < WIDTH; x += 64) send({0x64808080, x, 0, 240 << 16 | 64});
            send({0x20FFFFFF, 180 << 16, 239 << 16, 239 << 16 | scene});
            g_frame_count++;
            ws_vblank();
            return gpu_ws_present_native_43() ? '4' : 'w';
        };
        std::string seen;
        for (int i = 0; i < 2; i++) seen += show(false, FIGURE);
        for (int i = 0; i < 2; i++) seen += show(true, FIGURE);
        for (int i = 0; i < 2; i++) seen += show(true, WIDTH);
        seen += show(true, FIGURE);
        const auto rest = [] {
            for (u32 i = 0; i < LOADING; i++, g_frame_count++) ws_vblank();
        };
        rest();
        seen += show(true, FIGURE);
        send({0xA0000000, 320, 64 << 16 | 64});
        for (u32 i = 0; i < 64 * 64 / 2; i++) gpu_write_gp0(0);
        rest();
        seen += show(true, FIGURE);
        EXPECT_EQ(seen, "ww44wwww4") << mode;
    }
    gpu_ws_set_gte_game_mode(0);
}

TEST(Paintings, AreJudgedByThePreviousPictures) {
    constexpr u32 HERE = 1, ELSEWHERE = 2;
    const std::map<char, PaintedPicture> pictures = {
        {'f', {.is_covered = true, .has_scene = true, .textures = HERE}}, // figures in front of a painting
        {'F', {.is_covered = true, .has_scene = true, .textures = ELSEWHERE}},
        {'g', {.is_covered = true, .has_scene = true, .has_ground = true, .textures = HERE}},
        {'G', {.is_covered = true, .has_scene = true, .has_ground = true, .textures = ELSEWHERE}},
        {'p', {.has_scene = true, .goes_on = true}},    // parts of the last picture are redrawn
        {'t', {.is_new = true}},                        // a text
        {'c', {.is_new = true, .is_projected = true}}}; // a curtain, while the scene goes on
    const struct {
        // `rooms` has an 'r' for each picture that counts as a painted room.
        const char *shown, *rooms;
        u32 flats; // number of flat pictures in a row at the end
    } cases[] = {{"fpf", "rrr", 0}, {"gf", "-r", 0},     {"ggfp", "----", 0}, {"ggF", "--r", 0},
                 {"gGf", "---", 0}, {"fttf", "rrrr", 0}, {"ftt", "rrr", 2},   {"fct", "r--", 2}};
    for (const auto& c : cases) {
        PaintingVerdict verdict;
        std::string rooms;
        for (const char* picture = c.shown; *picture; picture++) {
            verdict = ws_verdict(pictures.at(*picture), verdict);
            rooms += verdict.is_room ? 'r' : '-';
        }
        EXPECT_EQ(rooms, c.rooms) << c.shown;
        EXPECT_EQ(verdict.flats, c.flats) << c.shown;
    }
}

// While a game reads its disc, the last picture stays on the screen, often with a small sign that spins.
TEST_F(Widescreen, StillPicturesKeepTheirShape) {
    gpu_ws_set_full_2d(0);
    gpu_ws_set_gte_game_mode(1);
    const auto send = [](std::initializer_list<u32> words) {
        for (const u32 word : words) gpu_write_gp0(word);
    };
    for (const int mode : {WS_RATIO, WS_NATIVE_WIDE}) {
        gpu_ws_configure(16, 9, 0, 0, mode);
        const auto show = [&](int pictures, auto draw) {
            for (int i = 0; i < pictures; i++, g_frame_count++) {
                draw();
                ws_vblank();
            }
            return ws_picture_is_43() ? '4' : 'w';
        };
        const auto clear = [&] { send({0x02000000, 0, 240 << 16 | 320}); };
        const auto scene = [&] {
            psx_ws_note_gte_project(3);
            send({0x20FFFFFF, 180 << 16, 239 << 16, 239 << 16 | 60});
        };
        const auto tiles = [&] {
            clear();
            for (u32 x = 0; x < 320; x += 64) send({0x64808080, 200 << 16 | x, 0, 40 << 16 | 64});
        };
        std::string seen;
        seen += show(4, [&] { clear(), scene(); });
        seen += show(100, [] {});
        seen += show(100, [&] { send({0x60FFFFFF, 200 << 16 | 280, 8 << 16 | 8}); });
        seen += show(20, clear);                                                // a menu
        for (int i = 0; i < 2; i++) seen += show(1, [&] { clear(), scene(); }); // the first was still drawn for the console
        EXPECT_EQ(seen, "www44w") << mode;
        seen = show(60, tiles); // a flat game in which something turns
        seen += show(60, [&] { tiles(), scene(); });
        EXPECT_EQ(seen, "44") << mode;
    }
    gpu_ws_set_gte_game_mode(0);
}

TEST_F(Widescreen, TwoPlayersSideBySideHaveNoMargins) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    EXPECT_FALSE(gpu_ws_present_native_43());
    for (const u32 left : {0u, 160u}) {
        gpu_write_gp0(0xE3000000 | left);
        gpu_write_gp0(0xE4000000 | 239 << 10 | (left + 159));
    }
    ws_vblank();
    EXPECT_TRUE(gpu_ws_present_native_43());
    gpu_write_gp0(0xE3000000);
    gpu_write_gp0(0xE4000000 | 239 << 10 | 319);
    for (int frame = 0; frame < 10; frame++) ws_vblank();
    EXPECT_FALSE(gpu_ws_present_native_43()) << "they play alone again";
}

TEST_F(Widescreen, OwnHalfIsShownWithoutTheBarBesideIt) {
    enum { WIDTH = 426, EDGE = 133 + 159 }; // the last column of the left half
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_ws_set_netplay_local_viewport(1, 0);
    for (const u32 left : {0u, 160u}) {
        gpu_write_gp0(0xE3000000 | left);
        gpu_write_gp0(0xE4000000 | 239 << 10 | (left + 159));
    }
    ws_vblank();
    gpu_write_gp0(0xE3000000);
    gpu_write_gp0(0xE4000000 | 239 << 10 | 319);
    const std::vector<u32> bars[] = {{0x60000000, 159, 240 << 16 | 2},                          // a rectangle
                                     {0x28000000, 159, 161, 240 << 16 | 159, 240 << 16 | 161}}; // a quad
    for (const std::vector<u32>& bar : bars) {
        for (const u32 word : {0x60FFFFFFu, 0u, 240u << 16 | 320}) gpu_write_gp0(word);
        for (const u32 word : bar) gpu_write_gp0(word);
        EXPECT_EQ(gpu_vram_peek(159, 10), 0);
        u32 row[WIDTH];
        EXPECT_EQ(gr_render_wide_display(row, sizeof row, 0, 10, 1), WIDTH);
        EXPECT_NE(row[EDGE] & 0xFFFFFF, 0u);
    }
}

// Some games shake the screen by moving the drawing offset, so that what covers a half misses some of its columns.
TEST_F(Widescreen, VramDoesntDependOnWhichHalfAPlayerSees) {
    std::vector<u16> drawn[2];
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    for (const int slot : {0, 1}) {
        gpu_ws_set_netplay_local_viewport(1, slot);
        for (int frame = 0; frame < 2; frame++) {
            for (const u32 left : {0u, 160u}) {
                gpu_write_gp0(0xE3000000 | left);
                gpu_write_gp0(0xE4000000 | 239 << 10 | (left + 159));
                gpu_write_gp0(0xE5000000 | 6); // the drawing offset
                for (const u32 word : {0x02000000u, left, 240u << 16 | 160}) gpu_write_gp0(word);
                for (const u32 word : {0x60FFFFFFu, left, 120u << 16 | 160}) gpu_write_gp0(word);
                put_packet({0x28FFFFFF, 130 << 16 | (left + 40), 130 << 16 | (left + 80), 140 << 16 | (left + 40),
                            140 << 16 | (left + 80)});
                psx_mod_tag_radial_screen_mask_quad(PACKET, 1.5f);
                gp0_execute_command();
            }
            ws_vblank();
        }
        for (int at = 0; at < 320 * 240; at++) drawn[slot].push_back(gr_vram_read(at % 320, at / 320));
    }
    EXPECT_EQ(drawn[0], drawn[1]);
    gpu_write_gp0(0xE5000000);
    gpu_ws_set_netplay_local_viewport(0, 0);
}

TEST_F(Widescreen, ComparisonsUseTheWiderScreen) {
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    EXPECT_FALSE(psx_ws_cull_bltz(-53));
    EXPECT_TRUE(psx_ws_cull_bltz(-54));
    EXPECT_TRUE(psx_ws_cull_bgez(-53));
    EXPECT_TRUE(psx_ws_cull_slti(372, 320));
    EXPECT_FALSE(psx_ws_cull_slti(373, 320));
    EXPECT_TRUE(psx_ws_cull_sltiu(u32(-53), 320));
    EXPECT_FALSE(psx_ws_cull_sltiu(373, 320));
    EXPECT_EQ(psx_ws_screen_x_bound(-320), -373);
    EXPECT_EQ(psx_ws_player_x_bound(320), 426);
    EXPECT_EQ(psx_ws_clip_edge_x(540, 540), 593);
    EXPECT_EQ(psx_ws_cull_scale(2147483647, 1), 2147483647);
    EXPECT_EQ(psx_ws_widen_angle_q12(512, 53), 604);
    EXPECT_EQ(psx_ws_widen_angle_q12(1024, 53), 1023);
    gpu_ws_configure(4, 3, 0, 0, WS_OFF);
    EXPECT_TRUE(psx_ws_cull_bltz(-1));
    EXPECT_EQ(psx_ws_player_x_bound(320), 320);
}

TEST_F(Widescreen, SitesMatchInEverySegment) {
    const u32 sites[] = {0x80012340, 0x00012340, 0xA0012340};
    EXPECT_EQ(gpu_ws_set_cull_screen_x_sites(sites, 3), 1);
    EXPECT_TRUE(psx_ws_is_cull_screen_x_site(0x00012340));
    EXPECT_EQ(gpu_ws_set_cull_screen_x_sites(nullptr, 5), 0);
    EXPECT_FALSE(psx_ws_is_cull_screen_x_site(0x00012340));
    const u32 site = 0x80012340, word = 0x28420140, result = 1;
    gpu_ws_set_cull_keep_sites(&site, &word, &result, 1);
    i32 answer;
    EXPECT_TRUE(psx_ws_cull_keep_site(site, word, 0, &answer));
    EXPECT_FALSE(psx_ws_cull_keep_site(site, word + 1, 0, &answer)) << "other code stands there";
    gpu_ws_set_cull_keep_sites(nullptr, nullptr, nullptr, 0);
}

TEST_F(Widescreen, InvalidListsFromModsChangeNothing) {
    const u32 site = 0x80012340, unaligned = site + 2, blez_a0 = 0x18800004, addu = 0x00851021;
    EXPECT_TRUE(psx_mod_set_native_wide_nclip_sites(&site, &blez_a0, 1));
    EXPECT_FALSE(psx_mod_set_native_wide_nclip_sites(&site, &addu, 1));
    EXPECT_FALSE(psx_mod_set_native_wide_nclip_sites(&site, &blez_a0, 257));
    EXPECT_TRUE(psx_mod_set_native_wide_nclip_previous_site(site, blez_a0)) << "it is still there";
    EXPECT_FALSE(psx_mod_set_native_wide_nclip_previous_site(site + 4, blez_a0));
    EXPECT_FALSE(psx_mod_set_native_wide_nclip_zero_sites(&unaligned, &blez_a0, 1));
    EXPECT_TRUE(psx_mod_set_native_wide_nclip_sites(nullptr, nullptr, 0));
}

TEST_F(Widescreen, ConeIsWidenedOnlySideways) {
    const auto contains = [](i32 x, i32 y, i32 margin) {
        return psx_ws_aspect_cone_contains(x, 100, y, 0, 4096, 0, 512, margin) != 0;
    };
    EXPECT_TRUE(contains(173, 0, 0));
    EXPECT_FALSE(contains(174, 0, 0));
    EXPECT_TRUE(contains(230, 0, 53));
    EXPECT_FALSE(contains(231, 0, 53));
    EXPECT_FALSE(contains(0, 174, 53));
    EXPECT_FALSE(psx_ws_aspect_cone_contains(0, -100, 0, 0, 4096, 0, 512, 53)) << "behind the camera";
}

TEST_F(Widescreen, HudKeepsItsShapeAtItsEdge) {
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    put_packet({0x60FFFFFF, 10 << 16 | 300, 10 << 16 | 20});
    gpu_ws_tag_hud_prim(PACKET, 1);
    i32 x = 300, y = 10, w = 20, h = 10;
    EXPECT_TRUE(ws_auto_ui_transform_rect(&x, &y, &w, &h));
    EXPECT_EQ(x, 305);
    EXPECT_EQ(w, 15);
    g_frame_count += 2;
    i32 anchor;
    EXPECT_TRUE(ws_explicit_hud_anchor(&anchor));
    g_gpu.gp0_cmd_buf[0]++;
    EXPECT_FALSE(ws_explicit_hud_anchor(&anchor)) << "another packet";
    g_gpu.gp0_cmd_buf[0]--;
    g_frame_count++;
    EXPECT_FALSE(ws_explicit_hud_anchor(&anchor)) << "said too long ago";

    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_ws_tag_hud_prim(PACKET, -1);
    EXPECT_EQ(ws_nw_hud_shift(0, 10), -53);
    for (float scale : {0.5f, 65.0f, NAN, INFINITY}) gpu_ws_tag_radial_screen_mask_quad(PACKET, scale);
}

// The game may copy its picture or read it back, so VRAM has to stay as it would be on the console.
TEST_F(Widescreen, OnlyTheWidePictureHasTheHudAtItsEdge) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    put_packet({0x60FFFFFF, 10 << 16 | 8, 8 << 16 | 16});
    gpu_ws_tag_hud_prim(PACKET, -1);
    gp0_execute_command();
    std::vector<u32> row(320 + 2 * 53);
    const auto expect_piece_at = [&](int x) {
        for (const int i : {x - 1, x, x + 15, x + 16}) EXPECT_EQ((row[size_t(i)] & 0xFFFFFF) != 0, i >= x && i < x + 16) << i;
    };
    gr_render_display(row.data(), 320 * sizeof(u32), 0, 10, 320, 1);
    expect_piece_at(8);
    EXPECT_EQ(gr_render_wide_display(row.data(), u32(row.size() * sizeof(u32)), 0, 10, 1), row.size());
    expect_piece_at(8);
}

TEST_F(Widescreen, SqueezedHudKeepsEveryStroke) {
    constexpr u32 INK = 0x7FFF, COUNT = 12, WIDTH = 6, PAGE = 5 | 2 << 7; // a page at 320, 0 with 15-bit colors
    constexpr u16 LETTER[WIDTH] = {0, INK, 0, 0, INK, 0};
    for (const i32 num : {16, 21}) {
        for (const int scale : {1, 4}) {
            gr_set_scale(scale);
            interrupts_set_vblank_count(interrupts_vblank_count() + 1);
            gpu_ws_configure(num, 9, 0, 0, WS_RATIO);
            gr_vram_transfer_in(320, 0, WIDTH, 1, LETTER);
            gr_fill_rect(0, 0, 320, 16, 0);
            const auto draw = [](std::initializer_list<u32> words) {
                put_packet(words);
                gpu_ws_tag_hud_prim(PACKET, -1);
                gp0_execute_command();
            };
            gpu_write_gp0(0xE1000000 | PAGE);
            for (u32 i = 0; i < COUNT; i++) {
                const u32 left = 3 + i * WIDTH, right = left + WIDTH;
                draw({0x65000000, left, 0, 1 << 16 | WIDTH});
                draw({0x2D000000, 1 << 16 | left, 0, 1 << 16 | right, PAGE << 16 | WIDTH, 2 << 16 | left, 1 << 8,
                      2 << 16 | right, 1 << 8 | WIDTH});
                draw({0x60FFFFFF, 2 << 16 | left, 1 << 16 | WIDTH}); // tiles of a panel
            }
            std::vector<u32> row(size_t(320 * scale));
            for (int y = 0; y < 3; y++) {
                const u32 bytes = u32(row.size() * sizeof(u32));
                if (scale == 1) {
                    gr_render_display(row.data(), bytes, 0, y, 320, 1);
                } else {
                    std::vector<u32> rows(row.size() * size_t(scale));
                    gr_render_display_hires(rows.data(), bytes, 0, y, 320, 1);
                    std::copy_n(rows.begin(), row.size(), row.begin());
                }
                u32 strokes = 0;
                for (size_t x = 1; x < row.size(); x++) strokes += row[x] & 0xFFFFFF && !(row[x - 1] & 0xFFFFFF);
                // At the console's resolution, the widest pictures squeeze the letters so much that their strokes touch.
                if (y < 2 && num == 21 && scale == 1) continue;
                EXPECT_EQ(strokes, y == 2 ? 1 : 2 * COUNT) << num << ", " << scale << ", " << y;
            }
        }
    }
    gr_set_scale(1);
}

// Players of a match may have different resolutions, but their VRAM must stay the same.
TEST_F(Widescreen, SqueezedHudIsTheSameInVramAtAnyResolutionInAMatch) {
    constexpr u32 SIZE = 16, PAGE = 5 | 2 << 7; // a page at 320, 0 with 15-bit colors
    std::vector<u16> picture(SIZE * SIZE), drawn[2];
    for (size_t i = 0; i < picture.size(); i++) picture[i] = u16(1 + 97 * i);
    g_netplay_active = 1;
    for (const int i : {0, 1}) {
        gr_set_scale(i ? 4 : 1);
        interrupts_set_vblank_count(interrupts_vblank_count() + 1);
        gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
        gr_vram_transfer_in(320, 0, SIZE, SIZE, picture.data());
        gr_fill_rect(0, 0, 320, 64, 0);
        gpu_write_gp0(0xE1000000 | PAGE);
        for (const u32 left : {3u, 100u, 201u}) {
            put_packet({0x65000000, left, 0, SIZE << 16 | SIZE});
            gpu_ws_tag_hud_prim(PACKET, -1);
            gp0_execute_command();
        }
        for (u32 at = 0; at < 320 * SIZE; at++) drawn[i].push_back(gr_vram_read(int(at % 320), int(at / 320)));
    }
    EXPECT_EQ(drawn[0], drawn[1]);
    g_netplay_active = 0;
    gr_set_scale(1);
}

TEST_F(Widescreen, NearbyHudPiecesStayTogether) {
    const auto item = [](u32 key, i32 x, i32 y) {
        WidescreenUiItem i = {};
        i.group_key = key, i.x = x, i.y = y, i.width = i.height = 8;
        return i;
    };
    // The score's letters are far from the counter on the right.
    WidescreenUiItem items[] = {item(1, 10, 10), item(1, 30, 10), item(2, 250, 10), item(2, 262, 12), item(3, 156, 200)};
    ws_ui_group_assign(items, 5, 320, false, false);
    EXPECT_EQ(items[0].group, items[1].group);
    EXPECT_EQ(items[2].group, items[3].group);
    EXPECT_NE(items[1].group, items[2].group);
    EXPECT_EQ(items[1].anchor_x, 0);
    EXPECT_EQ(items[3].anchor_x, 320);
    EXPECT_EQ(items[4].anchor_x, 160);
}

TEST_F(Widescreen, ListIsSearchedForTheHudBeforeItIsSent) {
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    gpu_ws_set_auto_ui_squash(1);
    enum : u32 { LAYER = 0x20000, BACK = 0x20010, FRONT_LAYER = 0x20040, HUD = 0x20050 };
    const auto put = [](u32 address, std::initializer_list<u32> words) {
        for (u32 word : words) psx_host_write_word(address, word), address += 4;
    };
    put(LAYER, {BACK});
    put(BACK, {3 << 24 | FRONT_LAYER, 0x60000000, 0, 240 << 16 | 320}); // a rectangle that covers the whole screen
    put(FRONT_LAYER, {HUD});
    put(HUD, {3 << 24 | 0xFFFFFF, 0x60FFFFFF, 10 << 16 | 290, 8 << 16 | 16});
    gpu_ws_prepass_linked_list(LAYER);
    put_packet({0x60FFFFFF, 10 << 16 | 290, 8 << 16 | 16});
    g_gpu.gp0_cmd_source_addr = HUD + 4;
    ASSERT_TRUE(ws_auto_ui_item());
    EXPECT_EQ(ws_auto_ui_item()->anchor_x, 320);
    psx_host_write_word(HUD + 8, 0);
    for (const u32 node : {LAYER, BACK, FRONT_LAYER, HUD}) {
        gpu_ws_validate_linked_list_header(node, psx_guest_read_word(node));
        EXPECT_TRUE(ws_auto_ui_item());
    }
    gpu_ws_validate_linked_list_node(HUD, 3);
    EXPECT_FALSE(ws_auto_ui_item()) << "the guest changed it";
    put(HUD, {LAYER}); // a list without an end
    gpu_ws_prepass_linked_list(LAYER);
    EXPECT_FALSE(ws_auto_ui_item());
}

// A flat shape belongs to the scene if the geometry engine placed it. This is also true for a picture that is shown twice, and
// if the game has begun the next picture before it sends this one.
TEST_F(Widescreen, ProjectedShapesArentPartOfTheHud) {
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    gpu_ws_set_auto_ui_squash(1);
    enum : u32 { LAYER = 0x20000, LETTER = 0x20010 };
    constexpr u32 CORNERS[] = {10 << 16 | 20, 10 << 16 | 60, 30 << 16 | 20, 30 << 16 | 60}, NEXT[] = {0, 1, 2, 3};
    const std::initializer_list<u32> letter = {0x28FFFFFF, CORNERS[0], CORNERS[1], CORNERS[2], CORNERS[3]};
    const auto is_hud = [&] {
        psx_host_write_word(LAYER, LETTER);
        psx_host_write_word(LETTER, 5 << 24 | 0xFFFFFF);
        u32 address = LETTER + 4;
        for (u32 word : letter) psx_host_write_word(address, word), address += 4;
        gpu_ws_prepass_linked_list(LAYER);
        put_packet(letter);
        g_gpu.gp0_cmd_source_addr = LETTER + 4;
        return ws_auto_ui_item() != nullptr;
    };
    EXPECT_TRUE(is_hud());
    ws_note_projected(CORNERS, 4);
    EXPECT_FALSE(is_hud());
    EXPECT_FALSE(is_hud());
    WidescreenMoment moment;
    ws_note_moment(moment);
    ws_note_projected(NEXT, 4);
    EXPECT_FALSE(is_hud());
    ws_note_projected(NEXT, 4);
    EXPECT_TRUE(is_hud());
    ws_return_to(moment);
    EXPECT_FALSE(is_hud());
    ws_state_was_loaded();
    EXPECT_TRUE(is_hud());
}

// The game may draw a frame as one polyline or as four lines.
TEST_F(Widescreen, FramesStayWithTheirHud) {
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    gpu_ws_set_auto_ui_squash(1);
    enum : u32 { LAYER = 0x20000, FRAME = 0x20010, CORNER = 10 << 16 | 280, RIGHT = 16, BELOW = 8 << 16 };
    constexpr u32 AROUND[] = {CORNER, CORNER + RIGHT, CORNER + RIGHT + BELOW, CORNER + BELOW, CORNER};
    std::vector<u32> lines = {0x60000000, CORNER, BELOW + RIGHT}, polyline = lines; // the window inside the frame
    polyline.push_back(0x48FFFFFF);
    for (int i = 0; i < 4; i++) lines.insert(lines.end(), {0x40FFFFFF, AROUND[i], AROUND[i + 1]});
    polyline.insert(polyline.end(), std::begin(AROUND), std::end(AROUND));
    polyline.push_back(0x55555555);
    gpu_write_gp0(0xE4000000 | 511 << 10 | 1023);
    for (const auto& words : {lines, polyline}) {
        gr_fill_rect(0, 0, 320, 240, 0);
        psx_host_write_word(LAYER, FRAME);
        psx_host_write_word(FRAME, u32(words.size()) << 24 | 0xFFFFFF);
        for (u32 i = 0; i < words.size(); i++) psx_host_write_word(FRAME + 4 + 4 * i, words[i]);
        gpu_ws_prepass_linked_list(LAYER);
        for (u32 i = 0; i < words.size(); i++) {
            gpu_set_gp0_source(FRAME + 4 + 4 * i);
            gpu_write_gp0(words[i]);
        }
        EXPECT_EQ(gr_vram_read(280, 14), 0) << words.size();
        for (const int x : {290, 302}) EXPECT_NE(gr_vram_read(x, 14), 0) << words.size() << ", " << x; // squeezed to the right
    }
}

// The title says where the packets of its HUD are. Without that, each corner would go to the nearest edge.
TEST_F(Widescreen, FramesGoToOneEdgeAsAWhole) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_ws_set_nw_left_hud_packet_range(PACKET, PACKET + 64);
    put_packet({0x48FFFFFF, 10 << 16 | 8, 10 << 16 | 140, 30 << 16 | 140, 0x55555555});
    for (i32 corner : {8, 140}) {
        i32 x[] = {corner, corner}, y[] = {10, 10};
        ws_place_line(x, y);
        EXPECT_EQ(g_wide_rules.shift, -53) << corner;
    }
    gpu_ws_set_nw_left_hud_packet_range(0, 0);
}

// The world doesn't move, no matter which third of the screen it is in, and where the game's origin is.
TEST_F(Widescreen, HudGroupsGoToTheNewEdges) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_ws_set_nw_hud_corners(1);
    enum : u32 { LAYER = 0x20000, WORLD = 0x20010, FRONT_LAYER = 0x20040, DISPLAY = 0x20050, CURTAIN_LAYER = 0x20100 };
    const auto put = [](u32 address, std::initializer_list<u32> words) {
        for (u32 word : words) psx_host_write_word(address, word), address += 4;
    };
    const struct {
        u32 x, y, width;
        i32 shift;
    } pieces[] = {{8, 10, 16, -53}, {26, 10, 16, -53},  {296, 10, 16, 53},
                  {90, 200, 16, 0}, {110, 200, 100, 0}, {214, 200, 16, 0}}; // a line of text in the middle
    const auto shift_of = [&](u32 at) {
        put_packet({psx_guest_read_word(at + 4), psx_guest_read_word(at + 8), psx_guest_read_word(at + 12)});
        g_gpu.gp0_cmd_source_addr = at + 4;
        return ws_nw_hud_shift(i16(psx_guest_read_word(at + 8)), i32(psx_guest_read_word(at + 12) & 0xFFFF));
    };
    for (const bool from_middle : {false, true}) {
        const auto at = [&](u32 x, u32 y) {
            return from_middle ? ((y - 120) & 0xFFFF) << 16 | ((x - 160) & 0xFFFF) : y << 16 | x;
        };
        put(LAYER, {1 << 24 | (LAYER + 8), 0xE5000000 | (from_middle ? 120 << 11 | 160 : 0), WORLD});
        put(WORLD, {3 << 24 | FRONT_LAYER, 0x60FFFFFF, at(8, 100), 16 << 16 | 16});
        put(FRONT_LAYER, {DISPLAY});
        u32 node = DISPLAY;
        for (const auto& p : pieces) {
            const u32 next = &p == std::end(pieces) - 1 ? CURTAIN_LAYER : node + 16;
            put(node, {3 << 24 | next, 0x60FFFFFF, at(p.x, p.y), 8 << 16 | p.width});
            node += 16;
        }
        put(CURTAIN_LAYER, {CURTAIN_LAYER + 4, 3 << 24 | 0xFFFFFF, 0x62202020, at(0, 0), 240 << 16 | 320}); // the picture fades
        gpu_ws_prepass_linked_list(LAYER);
        EXPECT_EQ(shift_of(WORLD), 0) << from_middle;
        node = DISPLAY;
        for (const auto& p : pieces) {
            EXPECT_EQ(shift_of(node), p.shift) << p.x << ", " << from_middle;
            node += 16;
        }
    }
    gpu_ws_set_nw_hud_corners(0);
}

TEST_F(Widescreen, ViewShiftsWhereTheCameraCantGo) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    enum : u32 { CAMERA = 0x80030000, MIN = CAMERA + 2, MAX = CAMERA + 4, ACTIVE = CAMERA + 6 };
    gpu_ws_set_view_anchor(CAMERA, MIN, MAX, ACTIVE);
    psx_host_write_byte(ACTIVE, 1);
    const struct {
        i32 max, camera;
        WidescreenView view;
    } cases[] = {{1000, 20, {20, 86, -33, 0, 0}}, {1000, 500, {53, 53, 0, 0, 0}}, {1000, 990, {96, 10, 43, 0, 0}},
                 {40, 20, {20, 20, 0, 33, 33}},   {41, 20, {20, 21, -1, 32, 33}}, {1000, 1001, {53, 53, 0, 0, 0}}};
    for (const auto& c : cases) {
        psx_host_write_half(MAX, u32(c.max));
        psx_host_write_half(CAMERA, u32(c.camera));
        ws_view_sample();
        EXPECT_TRUE(ws_view_current() == c.view) << c.camera << " of " << c.max;
    }
    gpu_ws_set_manual_view_anchor(1, 100);
    EXPECT_TRUE(ws_view_current() == (WidescreenView{106, 0, 53, 0, 0}));
    g_frame_count += 2;
    EXPECT_TRUE(ws_view_current() == (WidescreenView{53, 53, 0, 0, 0})) << "said too long ago";
    gpu_ws_set_manual_view_anchor(0, 0);
}

TEST_F(Widescreen, PacketsOfModsMayMirrorTheirSprite) {
    gpu_ws_bg2d_set_host_arena(PACKET, 32);
    constexpr u16 WHITE = 0x7FFF;
    gr_vram_transfer_in(512, 0, 1, 1, &WHITE);
    gpu_write_gp0(0xE1000000 | 8 | 2 << 7); // selects a page of 15-bit texels at x = 512
    for (const u32 mark : {0x4B564247u, 0xCB564247u}) {
        const u32 y = mark >> 31 ? 40 : 20;
        put_packet({0x7D000000, y << 16 | 16, 0, 0, 0, 0, mark});
        gpu_set_gp0_source(PACKET + 4);
        for (int i = 0; i < 3; i++) gpu_write_gp0(psx_guest_read_word(PACKET + 4 + 4 * i));
    }
    EXPECT_EQ(gr_vram_read(16, 20), WHITE);
    EXPECT_EQ(gr_vram_read(16, 40), 0);
    EXPECT_EQ(gr_vram_read(31, 40), WHITE);
    gpu_ws_bg2d_set_host_arena(0, 0);
}

TEST_F(Widescreen, ColumnsAreFilledFromTheGamesMap) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    enum : u32 { LAYERS = 0x80040000, RING = 0x80050000, MAP = 0x80060000, BLOCKS = 0x80070000, SIZE = 0x80041000 };
    gpu_ws_bg2d_configure({LAYERS, RING, SIZE, SIZE + 4, 64, 1, 84, 1000});
    psx_host_write_byte(SIZE, 4);
    psx_host_write_word(0x1F800004, MAP);
    psx_host_write_word(0x1F800008, BLOCKS);
    psx_host_write_half(LAYERS + 10, 300); // x, y, pages 0 to 3
    psx_host_write_half(LAYERS + 14, 300);
    psx_host_write_byte(LAYERS + 78, 3);
    psx_host_write_byte(LAYERS + 82, 0x80);
    for (u32 i = 0; i < 16; i++) psx_host_write_byte(MAP + i, i);
    for (u32 i = 0; i < 16 * 256; i++) psx_host_write_half(BLOCKS + i * 2, i + 1);
    EXPECT_EQ(psx_ws_qorv_bg_cols(21), 29u);
    EXPECT_EQ(psx_ws_qorv_bg_startx(100), 36u);
    EXPECT_EQ(psx_ws_qorv_bg_startcol(2), 62u);
    EXPECT_EQ(gpu_ws_qorv_refill_cols(), 29);
    i32 wrong = -1;
    EXPECT_EQ(gpu_ws_qorv_validate(&wrong), 21 * 18);
    EXPECT_EQ(wrong, 0);
    psx_host_write_half(RING + (17 * 64 + 20) * 2, 0);
    gpu_ws_qorv_validate(&wrong);
    EXPECT_EQ(wrong, 1);
    g_frame_count++;
    psx_ws_qorv_bg_cols(1'000'000);
    EXPECT_EQ(gpu_ws_qorv_refill_cols(), 64 + 8) << "no more than the ring has";
    gpu_ws_configure(4, 3, 0, 0, WS_OFF);
    EXPECT_EQ(psx_ws_qorv_bg_cols(21), 21u);
}

TEST_F(Widescreen, ShapesBeforeTheSceneAreBackdrop) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_ws_set_nw_phase_backdrop(1);
    put_packet({0x64808080, 0, 0, 1 << 16 | 1});
    ws_command_begins();
    EXPECT_EQ(psx_ws_prim_in_backdrop(), 1);
    put_packet({0x30808080, 0, 0, 319, 0, 240 << 16});
    ws_command_begins();
    EXPECT_EQ(psx_ws_prim_in_backdrop(), 1) << "half a sky whose colors run into each other";
    gpu_pass_checkpoint_save();
    put_packet({0x30808080, 0, 0, 0, 0, 0});
    ws_command_begins();
    put_packet({0x64808080, 0, 0, 1 << 16 | 1});
    EXPECT_EQ(psx_ws_prim_in_backdrop(), 0);
    gpu_pass_checkpoint_restore();
    EXPECT_EQ(psx_ws_prim_in_backdrop(), 1) << "that was another view of the same frame";
    constexpr u32 CORNERS[] = {10 << 16 | 20, 10 << 16 | 60, 30 << 16 | 25};
    for (const int expected : {1, 0}) { // a flat triangle, and one that the geometry engine placed
        put_packet({0x20808080, CORNERS[0], CORNERS[1], CORNERS[2]});
        ws_command_begins();
        EXPECT_EQ(psx_ws_prim_in_backdrop(), expected);
        ws_note_projected(CORNERS, 3);
    }

    constexpr u32 SUN = 0x80020000; // where the game keeps the address of the sun's packet
    gpu_ws_set_nw_backdrop_keeps(&SUN, 1);
    psx_host_write_word(SUN, PACKET);
    g_frame_count++;
    ws_vblank();
    put_packet({0x64808080, 0, 0, 1 << 16 | 1});
    ws_command_begins();
    EXPECT_EQ(psx_ws_prim_in_backdrop(), 0) << "it keeps its shape";
    gpu_ws_set_nw_backdrop_keeps(nullptr, 0);
    gpu_ws_set_nw_phase_backdrop(0);
}

TEST_F(Widescreen, UntexturedShapesCanBeBackdrop) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_ws_set_nw_flat_backdrop(1);
    for (const u32 opcode : {0x20, 0x24, 0x40, 0x60, 0x64}) {
        put_packet({opcode << 24, 0, 0, 0, 0, 0, 0});
        ws_command_begins();
        EXPECT_EQ(g_wide_rules.backdrop, opcode != 0x24 && opcode != 0x64) << opcode;
    }
    gpu_ws_set_nw_flat_backdrop(0);
}

TEST_F(Widescreen, DecidesTheSameAfterARewind) {
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    gpu_ws_set_full_2d(0);
    gpu_ws_set_gte_game_mode(1);
    psx_ws_note_gte_project(3);
    g_frame_count += 40;
    WidescreenMoment moment;
    ws_note_moment(moment);
    std::string seen[2];
    for (std::string& run : seen) {
        for (int frame = 0; frame < 10; frame++, g_frame_count++) run += gpu_ws_present_native_43() ? '4' : 'w';
        ws_return_to(moment);
    }
    EXPECT_EQ(seen[0], "wwwwww4444");
    EXPECT_EQ(seen[1], seen[0]);
    gpu_ws_set_gte_game_mode(0);
}

TEST_F(Widescreen, LoadedStateIsShownFromItsThirdPicture) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    ws_state_was_loaded();
    std::string seen;
    for (u32 frame = 0; frame < 10; frame++, g_frame_count++) { // a game of 20 pictures a second
        gpu_write_gp1(0x05000000 | (frame / 3 % 2 ? 256 : 0) << 10);
        ws_vblank();
        seen += ws_picture_is_stale() ? 's' : 'w';
    }
    EXPECT_EQ(seen, "sssssssssw");
}

// Whatever is drawn outside the console's picture appears in the margins. VRAM stays as it would be without them.
TEST_F(Widescreen, PictureHasMoreColumns) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_write_gp0(0xE4000000 | 239 << 10 | 319);
    for (u32 word : {0x600000F8u, 10u << 16 | (u32(-40) & 0xFFFF), 10u << 16 | 20u}) gpu_write_gp0(word);
    static u32 s_pixels[426 * 240];
    ASSERT_EQ(gr_render_wide_display(s_pixels, 426 * 4, 0, 0, 240), 426u * 240);
    EXPECT_EQ(s_pixels[15 * 426 + 53 - 40] & 0xF8F8F8, 0xF80000u);
    EXPECT_EQ(s_pixels[15 * 426 + 53], 0xFF000000u);
    EXPECT_EQ(gpu_vram_peek(1000, 15), 0);

    // A sky extends across the margins, but a wall that is lit from one side keeps its size.
    constexpr u32 TOP = 100 << 16, BOTTOM = 120 << 16, LIGHT = 0xF8, DARK = 8;
    const auto shade = [](u32 y, u32 left, u32 right) {
        for (u32 word : {0x38000000 | left, y, right, y | 320, left, y + BOTTOM - TOP, right, y + BOTTOM - TOP + 320})
            gpu_write_gp0(word);
    };
    shade(TOP, LIGHT, LIGHT);
    shade(BOTTOM, LIGHT, DARK);
    ASSERT_EQ(gr_render_wide_display(s_pixels, 426 * 4, 0, 0, 240), 426u * 240);
    for (const int x : {0, 425}) {
        EXPECT_EQ(s_pixels[110 * 426 + x] & 0xF8F8F8, 0xF80000u);
        EXPECT_EQ(s_pixels[130 * 426 + x], 0xFF000000u);
    }
}

// A scene may become wide before the guest draws again, and the picture's shape may have changed since the last wide scene.
TEST_F(Widescreen, PicturesOfAnotherWidthArentShown) {
    gpu_ws_configure(64, 27, 0, 0, WS_NATIVE_WIDE);
    gpu_write_gp0(0xE4000000 | 239 << 10 | 319);
    gpu_ws_set_native_scene_predicate([] { return 1; });
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_ws_set_native_scene_predicate(nullptr);
    ASSERT_EQ(ws_nw_present_width(), 426);
    std::vector<u32> pixels(426 * 240);
    EXPECT_EQ(gr_render_wide_display(pixels.data(), 426 * 4, 0, 0, 240), 0u);
    gpu_write_gp0(0xE4000000 | 239 << 10 | 319);
    EXPECT_EQ(gr_render_wide_display(pixels.data(), 426 * 4, 0, 0, 240), pixels.size());
}

// Games shake the screen by moving the displayed part of VRAM. Their two pictures may or may not be side by side there.
TEST_F(Widescreen, ShakenPicturesStayWide) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    const auto shows_wide = [](u32 x, u32 y) {
        gpu_write_gp1(0x05000000 | y << 10 | x);
        static u32 s_pixels[426 * 240];
        GpuDisplayInfo d;
        gpu_get_display_info(&d);
        return gr_render_wide_display(s_pixels, 426 * 4, wide_key(d), d.y, d.height) && s_pixels[0] & 0xFFFFFF;
    };
    for (const u32 x : {0u, 320u})
        for (int i = 0; i < 12; i++) {
            const u32 left = i % 2 * x, top = i % 2 && !x ? 240 : 0, shake = u32(i) / 2 % 3 * 4;
            gpu_write_gp0(0xE3000000 | top << 10 | left);
            gpu_write_gp0(0xE4000000 | (top + 239) << 10 | (left + 319));
            gpu_write_gp0(0xE5000000 | top << 11 | left);
            for (const u32 word : {0x60FFFFFFu, 0u, 240u << 16 | 320}) gpu_write_gp0(word);
            const bool is_known = i > 1; // whether the engine already knows that this buffer is shown
            EXPECT_TRUE(shows_wide(left + shake, top) || !is_known) << x << ", " << i;
        }
}

// Fades and flashes may consist of any primitives, and the game's origin may be anywhere. In VRAM, they keep their size.
TEST_F(Widescreen, FullScreenEffectsCoverTheMargins) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    constexpr u32 LIGHT = 0x40;
    const auto expect_light = [](int middle, const char* name, const std::vector<u32>& cover) {
        for (const int shaken : {0, 6, -6}) {
            const u32 offset = u32(middle + shaken) & 0x7FF;
            for (const u32 word : {0xE1000020u, 0xE4000000u | 239 << 10 | 1023, 0xE5000000 | offset}) gpu_write_gp0(word);
            for (const u32 word : {0x02000000u, 0u, 240u << 16 | 1008}) gpu_write_gp0(word);
            for (const u32 word : cover) gpu_write_gp0(word);
            static u32 s_pixels[426 * 240];
            EXPECT_EQ(gr_render_wide_display(s_pixels, 426 * 4, 0, 0, 240), 426u * 240);
            const auto is_lit = [](u32 pixel) { return (pixel & 0xF8F8F8) == LIGHT << 16; };
            EXPECT_TRUE(std::ranges::all_of(s_pixels, is_lit))
                << name << ", counted from " << middle << ", shaken by " << shaken;
            EXPECT_EQ(gpu_vram_peek(u32(320 + std::max(shaken, 0)), 100), 0) << name;
        }
    };
    for (const int quads_are_triangles : {0, 1}) { // frame generation splits quads into triangles
        gte_fg_source_set(quads_are_triangles);
        gpu_pgxp_rederive_enable();
        for (const int middle : {0, 160}) {
            const auto at = [&](int x, u32 y) { return y << 16 | (u32(x - middle) & 0xFFFF); };
            const u32 a = at(0, 0), b = at(320, 0), c = at(0, 240), d = at(320, 240);
            expect_light(middle, "rectangle", {0x62000000 | LIGHT, a, 240 << 16 | 320});
            expect_light(middle, "quad", {0x2A000000 | LIGHT, a, b, c, d});
            expect_light(middle, "shaded quad", {0x3A000000 | LIGHT, a, LIGHT, b, LIGHT, c, LIGHT, d});
            expect_light(middle, "two halves", {0x22000000 | LIGHT, a, b, c, 0x22000000 | LIGHT, b, c, d});
        }
    }
    gte_fg_source_set(0);
    gpu_pgxp_rederive_enable();
}

} // namespace
