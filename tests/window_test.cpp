// Tests the way from VRAM to the window. SDL's dummy driver keeps the window in memory.
#include "platform/files.h"
#include "runtime/core/game_start.h"
#include "runtime/frame/frame.h"
#include "runtime/gpu/gpu.h"
#include "runtime/host/session.h"
#include "runtime/netplay/netplay.h"
#include "runtime/present/display_fit.h"
#include "runtime/reports/quit.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture_local.h"
#include "runtime/window/screenshot.h"
#include "tests/temp_folder.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <stb/stb_image.h>

namespace {

// --- Sizes ---

TEST(WindowSize, KeepsItsShapeWithinTheDisplay) {
    const struct {
        int wanted;
        DisplayRoom room;
        int width, height, aspect_w = 4, aspect_h = 3;
    } cases[] = {
        {0, {1920, 1040}, 640, 480},   {0, {1920, 1400}, 960, 720},        {0, {0, 0}, 640, 480},
        {300, {1920, 1040}, 640, 480}, {4000, {1920, 1040}, 1387, 1040},   {4000, {0, 0}, 4000, 3000},
        {640, {320, 240}, 320, 240},   {0, {1920, 1040}, 854, 480, 16, 9}, {1000, {1920, 1040}, 1000, 562, 16, 9},
    };
    for (const auto& c : cases) {
        int width = c.wanted, height = 0;
        fit_window(c.room, &width, &height, c.aspect_w, c.aspect_h);
        EXPECT_EQ(width, c.width) << c.wanted;
        EXPECT_EQ(height, c.height) << c.wanted;
        EXPECT_FALSE(leaves_bars(display_fit(width, height, c.aspect_w, c.aspect_h), width, height)) << c.wanted;
    }
}

TEST(PictureLayout, LeavesBarsOnlyWhereThePictureIsSmaller) {
    const struct {
        int window_w, lines;
        bool is_43;
        ScreenArea area;
    } cases[] = {
        {1280, 240, true, {0, 0, 1280, 960}}, {1280, 200, true, {0, 80, 1280, 800}},  {1707, 200, false, {0, 80, 1707, 800}},
        {1280, 480, true, {0, 0, 1280, 960}}, {1707, 240, true, {213, 0, 1280, 960}}, {1707, 240, false, {0, 0, 1707, 960}},
        {1280, 216, true, {0, 0, 1280, 960}}, {1280, 1, true, {0, 478, 1280, 4}},     {1800, 240, false, {47, 0, 1706, 960}},
    };
    g_video_aspect_num = 16, g_video_aspect_den = 9;
    for (const auto& c : cases) {
        const ScreenArea area = present_layout(c.window_w, 960, {.lines = c.lines}, c.is_43);
        EXPECT_TRUE(area.x == c.area.x && area.y == c.area.y && area.w == c.area.w && area.h == c.area.h)
            << c.window_w << ", " << c.lines << " lines: " << area.x << " " << area.y << " " << area.w << " " << area.h;
    }
    g_video_aspect_num = 4, g_video_aspect_den = 3;
}

// --- Smoothing ---

TEST(Smoothing, BlendsANewFrameAfterARepeatedOne) {
    const u32 dark = 0xFF202020, light = 0xFF404040, between = 0xFF303030, white = 0xFFFFFFFF, black = 0xFF000000;
    const struct {
        u32 drawn, shown;
    } frames[] = {
        {dark, dark},   {dark, dark},   {light, between}, {light, light}, {dark, between},
        {light, light}, {white, white}, {white, white},   {black, black}, // a cut isn't blended
    };
    g_smooth_60fps = true;
    for (const auto& frame : frames) {
        u32 pixels[64];
        std::fill_n(pixels, 64, frame.drawn);
        smooth_60_present(pixels, 8, 8, true);
        EXPECT_EQ(pixels[0], frame.shown);
        EXPECT_EQ(pixels[63], frame.shown);
    }
    g_smooth_60fps = false;
}

// --- The whole way ---

u32 window_color(u16 pixel) {
    auto channel = [&](int shift) { return u32((pixel >> shift & 31) << 3 | (pixel >> shift & 31) >> 2); };
    return channel(0) | channel(5) << 8 | channel(10) << 16;
}

struct Screenshot {
    std::vector<u32> pixels; // 0xBBGGRR
    int width = 0, height = 0;
};

Screenshot take_screenshot() {
    const TempFolder folder;
    const std::string path = folder.path / "picture.png";
    const u32 sequence = present_shot_seq();
    EXPECT_TRUE(present_shot_request(path.c_str()));
    sdl_vblank_present();
    EXPECT_EQ(present_shot_seq(), sequence + 1);
    EXPECT_TRUE(present_shot_ok());
    Screenshot shot;
    stbi_uc* rgba = stbi_load(path.c_str(), &shot.width, &shot.height, nullptr, 4);
    for (int i = 0; rgba && i < shot.width * shot.height; i++)
        shot.pixels.push_back(u32(rgba[i * 4] | rgba[i * 4 + 1] << 8 | rgba[i * 4 + 2] << 16));
    stbi_image_free(rgba);
    return shot;
}

void show_display(u32 x, u32 y, bool on) {
    gpu_write_gp1(0x05000000 | x | y << 10);
    gpu_write_gp1(0x06000000 | 608 | 3168 << 12);
    gpu_write_gp1(0x07000000 | 16 | 256 << 10);
    gpu_write_gp1(0x08000001); // 320 x 240
    gpu_write_gp1(0x03000000 | !on);
}

class Window : public testing::Test {
protected:
    void SetUp() override {
        setenv("SDL_VIDEODRIVER", "dummy", 0); // doesn't replace an existing value, so x11 can be tried by hand
        setenv("SDL_AUDIODRIVER", "dummy", 0);
        gpu_init();
        g_video_aa = false; // every pixel becomes a square
        SessionOptions options;
        options.window.title = "window test";
        ASSERT_TRUE(session_start(options));
    }
    void TearDown() override { session_end(); }
};

void fill_vram() {
    u32 random = 1;
    for (u32 i = 0; i < VRAM_PIXELS; i++) gpu_get_vram()[i] = u16((random = random * 1664525 + 1013904223) >> 16);
}

// Returns how many pixels of the window differ from the picture, which is given as a function of the guest's coordinates.
template <typename Color> int count_differences(const Screenshot& shot, Color color) {
    EXPECT_TRUE(shot.width == 640 && shot.height == 480) << shot.width << " x " << shot.height;
    int different = 0;
    for (size_t i = 0; i < shot.pixels.size(); i++) different += shot.pixels[i] != color(i % 640 / 2, i / 640 / 2);
    return different;
}

TEST_F(Window, ShowsTheDisplayedPartOfVram) {
    fill_vram();
    u16* picture = gpu_get_vram() + 17 * VRAM_W + 64;
    picture[0] = 0x7FFF;
    show_display(64, 17, true);
    const Screenshot shot = take_screenshot();
    EXPECT_EQ(shot.pixels.at(0), 0xFFFFFFu); // white is white
    EXPECT_EQ(count_differences(shot, [&](size_t x, size_t y) { return window_color(picture[y * VRAM_W + x]); }), 0);

    show_display(64, 17, false);
    EXPECT_EQ(count_differences(take_screenshot(), [](size_t, size_t) { return 0u; }), 0);
}

TEST_F(Window, ShowsOnlyTheOwnHalfOfASplitScreen) {
    fill_vram();
    show_display(0, 0, true);
    game_start_restore(true);
    for (const int port : {0, 1}) {
        gpu_ws_set_netplay_local_viewport(1, port);
        for (const u32 left : {0, 160}) {
            gpu_write_gp0(0xE3000000 | left);
            gpu_write_gp0(0xE4000000 | (left + 159) | 239 << 10);
        }
        gpu_vblank_tick();
        EXPECT_EQ(count_differences(take_screenshot(),
                                    [&](size_t x, size_t y) {
                                        return window_color(gpu_get_vram()[y * VRAM_W + size_t(port) * 160 + x / 2]);
                                    }),
                  0);
    }
    // Spectators see both halves. If the game itself draws them wider, the picture is half as high.
    g_netplay_layer.is_spectator = [] { return 1; };
    const auto color_at = [](size_t x, size_t y) { return window_color(gpu_get_vram()[y * VRAM_W + x]); };
    EXPECT_EQ(count_differences(take_screenshot(), color_at), 0);
    gpu_ws_set_local_viewport_native_wide(1);
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    EXPECT_EQ(count_differences(take_screenshot(), color_at), 0);
    gpu_ws_set_local_viewport_native_wide(0);
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    const Screenshot wide = take_screenshot();
    for (const size_t y : {0, 239})
        for (const size_t x : {0, 319}) EXPECT_EQ(wide.pixels[(120 + y) * 640 + 2 * x], color_at(x, y));
    EXPECT_EQ(wide.pixels[119 * 640], 0u);
    gpu_ws_configure(4, 3, 0, 0, WS_OFF);
    gpu_ws_set_netplay_local_viewport(0, 0);

    g_netplay_active = 1;
    g_netplay_layer.local_view = [](int w, int h, int* part_x, int* part_y, int* part_w, int* part_h) {
        *part_x = w / 2, *part_y = h / 2, *part_w = w / 2, *part_h = h / 2;
        return 1;
    };
    EXPECT_EQ(count_differences(
                  take_screenshot(),
                  [](size_t x, size_t y) { return window_color(gpu_get_vram()[(120 + y / 2) * VRAM_W + 160 + x / 2]); }),
              0);
    g_netplay_active = 0;
    g_netplay_layer = {};
    game_start_restore(false);
}

TEST_F(Window, ShowsMoviesWithAllTheirColors) {
    fill_vram();
    show_display(0, 0, true);
    gpu_write_gp1(0x08000011); // 24 bits a pixel
    EXPECT_EQ(count_differences(take_screenshot(),
                                [](size_t x, size_t y) {
                                    const u8* row = reinterpret_cast<u8*>(gpu_get_vram() + y * VRAM_W);
                                    return u32(row[3 * x] | row[3 * x + 1] << 8 | row[3 * x + 2] << 16);
                                }),
              0);
}

TEST_F(Window, ShowsMessagesInEverySession) {
    host_osd_set_status("-");
    for (int session = 0; session < 2; session++) {
        show_display(0, 0, false);
        const Screenshot shot = take_screenshot();
        EXPECT_EQ(shot.pixels[size_t(8) * 640 + 8], 0x202020u);
        EXPECT_EQ(std::count(shot.pixels.begin(), shot.pixels.end(), 0xFFFFFFu), 12 * 2);
        session_end();
        ASSERT_TRUE(session_start({}));
    }
    host_osd_set_status(nullptr);
}

TEST_F(Window, RestoresItsPlaceAfterFullscreen) {
    auto& state = g_window_fullscreen;
    SDL_SetWindowSize(g_sdl_window, 700, 500);
    SDL_SetWindowPosition(g_sdl_window, 30, 40);
    int display_modes = 0; // if there are none, there is no exclusive fullscreen
    SDL_free(SDL_GetFullscreenDisplayModes(SDL_GetPrimaryDisplay(), &display_modes));
    for (int mode : {FULLSCREEN_DESKTOP, FULLSCREEN_EXCLUSIVE, FULLSCREEN_DESKTOP}) {
        if (mode == FULLSCREEN_EXCLUSIVE && !display_modes) continue;
        ASSERT_EQ(psx_window_fullscreen_set(g_sdl_window, &state, mode), 0);
        EXPECT_EQ(state.mode, mode);
        SDL_Rect display;
        int w, h;
        SDL_GetDisplayBounds(SDL_GetPrimaryDisplay(), &display);
        SDL_GetWindowSize(g_sdl_window, &w, &h);
        EXPECT_TRUE(w == display.w && h == display.h) << mode << ": " << w << " x " << h;
        EXPECT_FALSE(SDL_CursorVisible());
    }
    EXPECT_EQ(psx_window_fullscreen_set(g_sdl_window, &state, 3), -1);
    EXPECT_EQ(psx_window_fullscreen_set(nullptr, &state, FULLSCREEN_OFF), -1);
    ASSERT_EQ(psx_window_fullscreen_set(g_sdl_window, &state, FULLSCREEN_OFF), 0);
    int x, y, w, h;
    SDL_GetWindowPosition(g_sdl_window, &x, &y);
    SDL_GetWindowSize(g_sdl_window, &w, &h);
    EXPECT_TRUE(x == 30 && y == 40 && w == 700 && h == 500) << x << " " << y << " " << w << " " << h;
    EXPECT_TRUE(SDL_CursorVisible());
    const auto flags = SDL_GetWindowFlags(g_sdl_window);
    EXPECT_TRUE(flags & SDL_WINDOW_RESIZABLE);
    EXPECT_FALSE(flags & (SDL_WINDOW_BORDERLESS | SDL_WINDOW_FULLSCREEN));
}

TEST_F(Window, ReturnsToItsSizeIfTheDesktopHadEnlargedIt) {
    SDL_Rect display, opened;
    SDL_GetDisplayBounds(SDL_GetPrimaryDisplay(), &display);
    SDL_GetWindowSize(g_sdl_window, &opened.w, &opened.h);
    SDL_SetWindowPosition(g_sdl_window, display.x, display.y);
    SDL_SetWindowSize(g_sdl_window, display.w, display.h);
    EXPECT_EQ(window_width(), 0) << "the size of the display isn't saved";
    for (int mode : {FULLSCREEN_DESKTOP, FULLSCREEN_OFF}) {
        ASSERT_EQ(psx_window_fullscreen_set(g_sdl_window, &g_window_fullscreen, mode), 0);
        EXPECT_EQ(window_width(), opened.w);
    }
    int x, y, w, h;
    SDL_GetWindowPosition(g_sdl_window, &x, &y);
    SDL_GetWindowSize(g_sdl_window, &w, &h);
    EXPECT_TRUE(w == opened.w && h == opened.h) << w << " x " << h;
    EXPECT_TRUE(x == display.x + (display.w - w) / 2 && y == display.y + (display.h - h) / 2) << x << " " << y;
}

TEST_F(Window, HasAPointerInFullscreenOnlyInTheMenu) {
    ASSERT_EQ(psx_window_fullscreen_set(g_sdl_window, &g_window_fullscreen, FULLSCREEN_DESKTOP), 0);
    for (const bool menu_is_open : {false, true, false}) {
        psx_host_set_ui_capture(menu_is_open);
        pointer_moved();
        hide_still_pointer();
        EXPECT_EQ(SDL_CursorVisible(), menu_is_open);
    }
}

TEST_F(Window, ReportsAScreenshotThatCantBeWritten) {
    show_display(0, 0, true);
    EXPECT_TRUE(present_shot_request("/no such folder/shot.png"));
    sdl_vblank_present();
    EXPECT_FALSE(present_shot_ok());
    EXPECT_FALSE(present_shot_request(""));
    EXPECT_FALSE(present_shot_request(std::string(512, 'x').c_str()));
}

TEST_F(Window, EndsTheRunWhenAskedToClose) {
    sdl_vblank_present();
    EXPECT_FALSE(session_quit_requested());
    raise(SIGTERM); // handled like closing the window
    sdl_vblank_present();
    EXPECT_TRUE(session_quit_requested());
}

} // namespace
