// Tests that the Vulkan renderer's window shows the same as the software renderer's, at any internal resolution, and that the
// guest reads the same from VRAM. Starts a virtual display if there is none.
#include "runtime/frame/frame.h"
#include "runtime/gpu/gpu.h"
#include "runtime/host/session.h"
#include "runtime/render/backend.h"
#include "runtime/vulkan/vk_renderer.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"
#include "runtime/window/screenshot.h"
#include "runtime/window/window.h"
#include "tests/display_rig.h"
#include "tests/gpu_scenes.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <stb/stb_image.h>
#include <unistd.h>

using namespace gpu_scenes;

namespace {

struct Shot {
    std::vector<u8> rgb;
    int w = 0, h = 0;
    std::vector<u16> vram;
    std::vector<u32> display; // 320 x 240 at the scale, read across VRAM's right edge
};

Shot shoot(int backend, int scale, void (*draw)(), bool movie = false) {
    gr_set_backend(backend);
    gr_set_scale(backend == GR_VULKAN ? scale : 1);
    g_video_aa = false;
    gpu_init();
    SessionOptions options;
    options.window.title = "vulkan window test";
    options.window.width = 640;
    EXPECT_TRUE(session_start(options));
    EXPECT_EQ(gr_backend(), backend);
    draw_area(0, 0, 1023, 511);
    draw();
    gpu_write_gp1(0x05000000);
    gpu_write_gp1(0x06000000 | 608 | 3168 << 12);
    gpu_write_gp1(0x07000000 | 16 | 256 << 10);
    gpu_write_gp1(movie ? 0x08000011 : 0x08000001);
    gpu_write_gp1(0x03000000);
    host_osd_set_status("Both say the same");

    const std::string path = testing::TempDir() + "vulkan_window_" + std::to_string(getpid()) + ".png";
    Shot shot;
    sdl_vblank_present();
    EXPECT_TRUE(present_shot_request(path.c_str()));
    const u32 sequence = present_shot_seq();
    for (int frame = 0; frame < 4 && present_shot_seq() == sequence; frame++) sdl_vblank_present();
    EXPECT_TRUE(present_shot_ok());
    if (stbi_uc* pixels = stbi_load(path.c_str(), &shot.w, &shot.h, nullptr, 3)) {
        shot.rgb.assign(pixels, pixels + size_t(shot.w) * size_t(shot.h) * 3);
        stbi_image_free(pixels);
    }
    std::filesystem::remove(path);
    shot.vram.assign(gpu_get_vram(), gpu_get_vram() + VRAM_PIXELS);
    shot.display.resize(320 * 240 * size_t(scale * scale));
    const u32 read = gr_render_display_hires(shot.display.data(), u32(320 * scale) * 4, VRAM_W - 10, 0, 320, 240);
    EXPECT_EQ(read, shot.display.size());
    host_osd_set_status(nullptr);
    session_end();
    return shot;
}

struct Scene {
    const char* name;
    void (*draw)();
    int wrong; // number of pixels out of 307200 that may differ by more than a shade
};
const Scene SCENES[] = {{"fill_rule", fill_rule, 60},
                        {"shading", shading, 200},
                        {"blending", blending, 0},
                        {"masks", masks, 0},
                        {"palettes", palettes, 2700},
                        {"texture_windows", texture_windows, 40},
                        {"drawn_textures", drawn_textures, 0},
                        {"changing_textures", changing_textures, 0},
                        {"lines", lines, 250},
                        {"copies", copies, 0},
                        {"clipping", clipping, 40}};

void compare(int scale, int more_wrong) {
    for (const Scene& scene : SCENES) {
        const Shot software = shoot(GR_SOFTWARE, 1, scene.draw), vulkan = shoot(GR_VULKAN, scale, scene.draw);
        ASSERT_EQ(software.rgb.size(), vulkan.rgb.size()) << software.w << " " << vulkan.w;
        ASSERT_FALSE(software.rgb.empty());
        int wrong = 0;
        for (size_t i = 0; i < software.rgb.size(); i += 3) {
            int most = 0;
            for (size_t c = 0; c < 3; c++) most = std::max(most, std::abs(software.rgb[i + c] - vulkan.rgb[i + c]));
            wrong += most > 17;
        }
        EXPECT_LE(wrong, scene.wrong + more_wrong) << scene.name << " at " << scale;
        EXPECT_EQ(software.vram, vulkan.vram) << scene.name;
    }
}

TEST(VulkanWindow, MatchesTheSoftwareRenderer) { compare(1, 0); }
TEST(VulkanWindow, IsFinerAtAHigherResolution) { compare(2, 12000); } // edges now have half steps

// Expects both renderers to show the same. The scenes must not have slanting edges.
void expect_same_display(void (*draw)()) {
    const Shot software = shoot(GR_SOFTWARE, 1, draw), vulkan = shoot(GR_VULKAN, 2, draw);
    const auto channel = [](u32 pixel, int shift) { return int(pixel >> shift & 0xFF); };
    for (size_t i = 0; i < software.display.size(); i++)
        for (const int shift : {0, 8, 16, 24})
            ASSERT_NEAR(channel(software.display[i], shift), channel(vulkan.display[i / 320 * 2 * 640 + i % 320 * 2], shift),
                        17)
                << i % 320 << " " << i / 320;
}
TEST(VulkanWindow, CanBeReadBack) { expect_same_display(blending); }

TEST(VulkanWindow, LinesEndInTheirColors) {
    expect_same_display([] {
        for (int x = 1; x < 8; x++) gp0({command(LINE | SHADED, RED), xy(8, 2 * x), WHITE, xy(8 + x, 2 * x)});
    });
}

TEST(VulkanWindow, KeepsPendingCommandsWhenSettingsChange) {
    expect_same_display([] {
        const auto row = [](int y) {
            for (int x = 0; x < 10; x++) gp0({command(RECTANGLE, RED), xy(30 * x, y), xy(20, 10)});
        };
        blending();
        row(20);
        for (const int interval : {0, 1}) vk_renderer_set_present_mode(interval);
        row(40);
    });
}

TEST(VulkanWindow, ShowsMovies) {
    const Shot software = shoot(GR_SOFTWARE, 1, letterboxed_movie, true), vulkan = shoot(GR_VULKAN, 1, letterboxed_movie, true);
    EXPECT_EQ(software.rgb, vulkan.rgb);
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
