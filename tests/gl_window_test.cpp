// Tests that the window looks the same with every renderer, and that the player's effects do what they should.
//
// Needs a display. If there is none, a virtual one is started.
#include "platform/clock.h"
#include "runtime/frame/frame.h"
#include "runtime/gpu/display.h"
#include "runtime/host/session.h"
#include "runtime/include/plugin_pictures.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/present/gl_present.h"
#include "runtime/render/backend.h"
#include "runtime/window/cadence.h"
#include "runtime/window/canvas.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"
#include "runtime/window/screenshot.h"
#include "runtime/window/window.h"
#include "tests/display_rig.h"
#include "tests/gpu_scenes.h"
#include "tests/temp_folder.h"

#include <SDL3/SDL.h>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <stb/stb_image.h>
#include <unistd.h>

namespace {

struct Shot {
    int w = 0, h = 0;
    std::vector<u8> rgb;

    const u8* at(int x, int y) const { return &rgb[size_t(y * w + x) * 3]; }
};

// Counts pixels in which any color differs by more than `tolerance`.
int count_differences(const Shot& a, const Shot& b, int tolerance) {
    EXPECT_TRUE(a.w == b.w && a.h == b.h && a.w > 0) << a.w << "x" << a.h << " " << b.w << "x" << b.h;
    int count = 0;
    for (size_t i = 0; i < std::min(a.rgb.size(), b.rgb.size()); i += 3)
        count += abs(a.rgb[i] - b.rgb[i]) > tolerance || abs(a.rgb[i + 1] - b.rgb[i + 1]) > tolerance ||
                 abs(a.rgb[i + 2] - b.rgb[i + 2]) > tolerance;
    return count;
}

template <typename Present> Shot shoot(Present present) {
    const TempFolder folder;
    const std::string path = folder.path / "picture.png";
    EXPECT_TRUE(present_shot_request(path.c_str()));
    const u32 sequence = present_shot_seq();
    for (int frame = 0; frame < 4 && present_shot_seq() == sequence; frame++) {
        if (gr_backend() == GR_OPENGL) gl_renderer_invalidate_present(); // draws even though nothing has changed
        present();
        if (gl_renderer_render_thread_active()) gl_renderer_render_thread_sync("test");
    }
    EXPECT_TRUE(present_shot_ok());
    Shot shot;
    if (stbi_uc* pixels = stbi_load(path.c_str(), &shot.w, &shot.h, nullptr, 3)) {
        shot.rgb.assign(pixels, pixels + size_t(shot.w) * shot.h * 3);
        stbi_image_free(pixels);
    }
    return shot;
}

Shot shoot() { return shoot(sdl_vblank_present); }

// Resizes the window. The display takes a while for that, and then a few pictures to show the new size.
void resize_window(int w, int h) {
    SDL_SetWindowSize(g_sdl_window, w, h);
    int width = 0, height = 0;
    for (int frame = 0; frame < 600 && (width != w || height != h); frame++) {
        sdl_vblank_present();
        SDL_GetWindowSizeInPixels(g_sdl_window, &width, &height);
    }
    for (int frame = 0; frame < 4; frame++) sdl_vblank_present();
}

struct Look {
    int window_w = 640, window_h = 480;
    bool smooth = false, movie = false, text = false;
    int screen = GPU_SCREEN_RAW;
};

// Draws steps in all colors, and a slanting edge.
void draw_picture() {
    std::vector<u16> pixels;
    for (u32 y = 0; y < 512; y++)
        for (u32 x = 0; x < 512; x++)
            pixels.push_back(3 * x < y + 100 ? 0x7FFF : u16((x / 8 & 31) | (y / 8 & 31) << 5 | ((x ^ y) / 16 & 31) << 10));
    gpu_rig::upload(0, 0, 512, 512, pixels);
}

void open_window(int backend) {
    gr_set_backend(backend);
    gpu_init();
    draw_picture();
    SessionOptions options;
    options.window.title = "gl window test";
    ASSERT_TRUE(session_start(options));
    ASSERT_EQ(gr_backend(), backend);
}

Shot show(int backend, const Look& look) {
    g_video_aa = look.smooth;
    gpu_set_screen_kind(look.screen);
    open_window(backend);
    gpu_write_gp1(0x05000000 | 64 | 17 << 10);
    gpu_write_gp1(0x06000000 | 608 | 3168 << 12);
    gpu_write_gp1(0x07000000 | 16 | 256 << 10);
    gpu_write_gp1(look.movie ? 0x08000011 : 0x08000001);
    gpu_write_gp1(0x03000000);
    if (look.movie) gpu_scenes::letterboxed_movie();
    if (look.text) host_osd_set_status("Both say the same");
    resize_window(look.window_w, look.window_h);
    const Shot shot = shoot();
    host_osd_set_status(nullptr);
    session_end();
    return shot;
}

const Look LOOKS[] = {
    {},
    {.smooth = true},
    {.movie = true},
    {.text = true},
    {.screen = GPU_SCREEN_TRINITRON},
    {.movie = true, .screen = GPU_SCREEN_CRT},
    {.window_w = 1100, .window_h = 500, .text = true},
    {.window_w = 500, .window_h = 700, .smooth = true, .text = true},
};

TEST(GlWindow, MatchesTheSoftwareRenderer) {
    for (const Look& look : LOOKS) {
        const Shot software = show(GR_SOFTWARE, look), opengl = show(GR_OPENGL, look);
        EXPECT_EQ(opengl.w, look.window_w);
        EXPECT_EQ(opengl.h, look.window_h);
        // At fractional scales, the square of a pixel may end one pixel earlier.
        const bool whole = look.window_w % 320 == 0;
        const int allowed = whole || look.smooth ? 0 : look.window_w * look.window_h / 50;
        // A movie's 24-bit colors may fall between two entries of the screen's color table.
        const int shades = look.smooth ? 6 : look.movie && look.screen ? 3 : 1;
        EXPECT_LE(count_differences(software, opengl, shades), allowed)
            << look.window_w << "x" << look.window_h << " smooth " << look.smooth << " movie " << look.movie << " text "
            << look.text << " screen " << look.screen;
    }
}

class Effects : public testing::Test {
protected:
    void SetUp() override {
        g_video_aa = false;
        open_window(GR_OPENGL);
        gpu_write_gp1(0x05000000);
        gpu_write_gp1(0x06000000 | 608 | 3168 << 12);
        gpu_write_gp1(0x07000000 | 16 | 256 << 10);
        gpu_write_gp1(0x08000001);
        gpu_write_gp1(0x03000000);
    }
    void TearDown() override { session_end(); }
};

TEST_F(Effects, ScanlinesDarkenEverySecondRow) {
    const Shot plain = shoot();
    gl_renderer_set_scanlines(true, 0.5f);
    const Shot lines = shoot();
    gl_renderer_set_scanlines(false, 0.5f);
    for (int y = 0; y < 480; y += 2) {
        const int before = plain.at(500, y)[0], gap = lines.at(500, y)[0], line = lines.at(500, y + 1)[0];
        ASSERT_NEAR(line, before, 1) << y;
        ASSERT_NEAR(gap, before / 2, 2) << y;
    }
    EXPECT_EQ(count_differences(plain, shoot(), 0), 0);
}

TEST_F(Effects, GammaBrightensThePicture) {
    const int before = shoot().at(300, 100)[0];
    ASSERT_TRUE(before > 50 && before < 200) << before;
    gl_renderer_set_post_gamma(2);
    const int after = shoot().at(300, 100)[0];
    gl_renderer_set_post_gamma(1);
    EXPECT_NEAR(after, std::sqrt(before / 255.0) * 255, 2);
}

// The player has written a chain of two passes that inverts the colors of the picture.
TEST_F(Effects, APlayersShadersChangeThePicture) {
    namespace fs = std::filesystem;
    const TempFolder own;
    const fs::path& folder = own.path;
    std::ofstream(folder / "copy.frag") << "void main() { o = textureLod(u_tex, v_uv, 0.0); }\n";
    std::ofstream(folder / "invert.frag") << "void main() { o = vec4(u_white - textureLod(u_tex, v_uv, 0.0).rgb, 1.0); }\n";
    std::ofstream(folder / "invert.pfx") << "pfx 1\npass a\nshader copy.frag\ninput u_tex source\nfilter nearest\n"
                                            "pass b\nshader invert.frag\ninput u_tex previous\nuniform u_white 1 1 1\n";
    std::ofstream(folder / "broken.pfx") << "pfx 1\npass a\nshader invert.frag\n"; // lacks u_tex and u_white

    Shot expected = shoot();
    for (u8& c : expected.rgb) c = u8(255 - c);
    gl_renderer_set_post_shader((folder / "invert.pfx").c_str());
    EXPECT_TRUE(gl_renderer_post_shader_loaded());
    EXPECT_EQ(count_differences(expected, shoot(), 1), 0);
    psx_host_set_post_uniform("u_white", 0, 0, 0, 0);
    EXPECT_EQ(shoot().at(500, 100)[0], 0);

    for (u8& c : expected.rgb) c = u8(255 - c);
    gl_renderer_set_post_shader((folder / "broken.pfx").c_str());
    EXPECT_EQ(count_differences(expected, shoot(), 0), 0); // a chain that can't be loaded leaves the picture unchanged
    EXPECT_FALSE(gl_renderer_post_shader_loaded());
    gl_renderer_set_post_shader(nullptr);
}

TEST_F(Effects, SmoothedEdgesChangeOnlyEdges) {
    const Shot before = shoot();
    gl_renderer_set_post_aa(POST_AA_FXAA_HQ);
    const int changed = count_differences(before, shoot(), 2);
    gl_renderer_set_post_aa(POST_AA_OFF);
    EXPECT_GT(changed, 150);
    EXPECT_LT(changed, 640 * 480 / 4);
}

TEST_F(Effects, ABezelFillsTheBars) {
    resize_window(800, 480);
    constexpr u32 RED = 0xFF0000FF, BLUE = 0xFFFF0000, GREEN = 0xFF00FF00;
    const u32 broad[] = {GREEN, RED, RED, RED, BLUE, BLUE, BLUE, GREEN}; // the ends of this bezel are cut off
    EXPECT_TRUE(gl_renderer_set_bezel(broad, 8, 1));
    const Shot shot = shoot();
    EXPECT_EQ(shot.at(10, 240)[0], 255);
    EXPECT_EQ(shot.at(790, 240)[2], 255);
    EXPECT_EQ(shot.at(10, 240)[1], 0);
    EXPECT_LT(shot.at(700, 10)[0], 200); // still shows the game's picture

    gpu_write_gp1(0x07000000 | 16 | 176 << 10); // a picture of few lines near the top leaves the rest of the screen black
    const Shot low = shoot();
    EXPECT_EQ(low.at(10, 470)[0], 255);
    EXPECT_EQ(low.at(400, 470)[0] + low.at(400, 470)[1] + low.at(400, 470)[2], 0);
    gpu_write_gp1(0x07000000 | 96 | 256 << 10); // shows the same number of lines, but lower on the screen
    EXPECT_GT(shoot().at(400, 470)[0], 0);
    gpu_write_gp1(0x03000001); // the display is off
    const Shot off = shoot();
    EXPECT_EQ(off.at(10, 240)[0], 255);
    EXPECT_EQ(off.at(400, 300)[0], 0);
}

TEST_F(Effects, ChangesDontHideThePictureOfAPausedGame) {
    sdl_vblank_present();
    gl_renderer_set_scanlines(true, 0.5f);
    EXPECT_TRUE(gl_renderer_present_hold_last());
    gl_renderer_set_scanlines(false, 0.5f);
}

TEST_F(Effects, AWidePictureWithoutMarginsIsntStretched) {
    resize_window(800, 450);
    gl_renderer_set_display_aspect(16, 9);
    const Shot shot = shoot([] { gl_renderer_present_wide_fbo(0, 0, 320, 240, {}, false); }); // there is no wide surface
    gl_renderer_set_display_aspect(4, 3);
    EXPECT_EQ(shot.at(90, 300)[0], 0);
    EXPECT_EQ(shot.at(110, 300)[0], 255);
}

// Blended pictures wait for the guest's next frame, but an empty screen is shown only once. The game must not run faster then.
TEST_F(Effects, AnEmptyScreenDoesntSpeedUpTheGame) {
    constexpr int FRAMES = 30;
    g_frame_interpolation = true;
    apply_present_cadence();
    gl_renderer_set_interpolation_suspended(false);
    gpu_write_gp1(0x03000001);
    sdl_vblank_present();
    const u64 start = monotonic_ns();
    for (int i = 0; i < FRAMES; i++) sdl_vblank_present();
    EXPECT_GT(double(monotonic_ns() - start) / 1e6, FRAMES / 2 * g_frame_period_ms);
    g_frame_interpolation = false;
}

TEST_F(Effects, BloomAppliesToBlendedPictures) {
    gl_renderer_set_bloom(1);
    gl_renderer_set_interpolation(true, 60, 60, 60, 0);
    gl_renderer_set_interpolation_suspended(false);
    const u64 shown = gl_renderer_interpolation_counts().shown, glowed = gl_renderer_post_effects().bloom_runs;
    for (int i = 0; i < 3; i++) gl_renderer_present_vram(0, 0, 320, 240, {}, false, true);
    const u64 blends = gl_renderer_interpolation_counts().shown - shown;
    EXPECT_GT(blends, 0u);
    EXPECT_EQ(gl_renderer_post_effects().bloom_runs - glowed, blends);
    gl_renderer_set_interpolation(false, 60, 60, 60, 0);
    gl_renderer_set_bloom(0);
}

TEST_F(Effects, TheMenusTextScalesWithTheWindow) {
    for (const int height : {1080, 480, 1080}) {
        ASSERT_TRUE(menu_canvas_begin(height * 4 / 3, height, 1, {}, ""));
        menu_canvas_end();
    }
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
