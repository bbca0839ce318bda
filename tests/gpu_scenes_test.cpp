// Draws scenes and compares the CRC of VRAM with that of a picture that was checked by eye.
//
// If GPU_SCENES is set to a folder, each scene is written there: the top left quarter of VRAM as a PNG file, and the words for
// the GPU's port as a file for gp0_player.
#include "platform/environment.h"
#include "tests/gpu_scenes.h"

#include <functional>
#include <gtest/gtest.h>

using namespace gpu_scenes;

struct Scene {
    const char* name;
    void (*draw)();
    u32 crc;
};
static const Scene SCENES[] = {
    {"fill_rule", fill_rule, 0x5C538CCA},
    {"shading", shading, 0xA38ECB76},
    {"blending", blending, 0x6294C984},
    {"masks", masks, 0xD430D63A},
    {"texture_windows", texture_windows, 0x04DB6BDD},
    {"palettes", palettes, 0x78E26A32},
    {"drawn_textures", drawn_textures, 0xAC2A6E2B},
    {"lines", lines, 0x77AAA2A6},
    {"copies", copies, 0x2C51BD32},
    {"clipping", clipping, 0x887E97C3},
};

class GpuScenes : public testing::TestWithParam<Scene> {};

TEST_P(GpuScenes, LooksTheSameAsBefore) {
    const std::string folder = env_text("GPU_SCENES"), path = folder + "/" + GetParam().name;
    if (!folder.empty()) recording = std::fopen((path + ".gp0").c_str(), "w");
    start();
    GetParam().draw();
    if (!folder.empty()) {
        ASSERT_TRUE(recording);
        std::fclose(recording);
        recording = nullptr;
        ASSERT_TRUE(save_picture(path + ".png", 0, 0, 320, 240));
    }
    EXPECT_EQ(picture_crc(), GetParam().crc) << std::hex << "0x" << picture_crc();
}

INSTANTIATE_TEST_SUITE_P(All, GpuScenes, testing::ValuesIn(SCENES), [](const auto& info) { return info.param.name; });
