// Sends random words to the GPU. Whatever a guest sends, the GPU must stay within its memory and finish its work.
#include "runtime/gpu/display.h"
#include "runtime/gpu/state.h"
#include "runtime/render/soft_thread.h"
#include "tests/gpu_rig.h"

#include <gtest/gtest.h>
#include <random>

using namespace gpu_rig;

namespace {

constexpr int WORDS = 1'000'000;

// Returns whether the word would halt the machine on purpose, because a command is expected and the word isn't one.
bool refused(u32 word) { return g_gpu.gp0_state == GP0_COMMAND && !gpu_gp0_command_word_count(u8(word >> 24)); }

struct Noise {
    std::mt19937 random{11};

    // Returns a random word. Words with few or many bits are common, and so are small sizes, zeros and the largest values.
    u32 word() {
        const u32 a = u32(random()), b = u32(random());
        switch (random() % 8) {
        case 0: return a;
        case 1: return a | b;
        default: return a & b & u32(random());
        }
    }
    u32 control() {
        const u32 command = u32(random()) % 9;
        return command << 24 | (word() & 0xFFFFFF);
    }
    // Sometimes does what the rest of the machine would do.
    void neighbors() {
        if (random() % 64 == 0) gpu_write_gp1(control());
        if (random() % 64 == 0) gpu_write_gp1(0x01000000); // cancels uploads, which would otherwise swallow most of the words
        if (random() % 16 == 0) gpu_read_gpuread();
        if (random() % 1024 == 0) look();
    }
    void look() {
        static std::vector<u32> picture(640 * 576);
        gpu_vblank_tick();
        GpuDisplayInfo info;
        gpu_get_display_info(&info);
        ASSERT_LE(info.width, 640);
        ASSERT_LE(info.frame_height, 576);
        if (info.is_24bit)
            gpu_depth24_stage_scanout(gpu_get_vram(), &info, picture.data(), u32(info.width), 8);
        else
            gr_render_display(picture.data(), u32(info.width) * 4, info.x, info.y, info.width, info.height);
    }
};

TEST(GpuStream, LeavesTheSamePictureWithAndWithoutTheThread) {
    u32 pictures[2];
    for (int direct = 0; direct < 2; direct++) {
        start();
        if (direct) soft_thread_stop();
        Noise noise;
        for (int i = 0; i < WORDS / 4; i++) {
            const u32 word = noise.word();
            if (!refused(word)) gpu_write_gp0(word);
            if (i % 64 == 0) gpu_write_gp1(0x01000000);
            if (i % 8192) continue; // look() waits for the thread, which should fall behind a little
            gpu_write_gp1(noise.control());
            noise.look();
        }
        pictures[direct] = picture_crc();
    }
    EXPECT_EQ(pictures[0], pictures[1]);
}

TEST(GpuStream, HandlesRunsOfWordsLikeSingleWords) {
    constexpr u32 RUN = 64, ABORT = 0x01000000;
    std::vector<u32> runs[WORDS / 4 / RUN];
    start();
    Noise noise;
    for (std::vector<u32>& run : runs) {
        run = {0xE6000000, 0xA0000000, noise.word(), noise.word() & 0x1F001F}; // a small upload, and the words after it
        for (u32 word : run) gpu_write_gp0(word);
        while (run.size() < RUN) {
            const u32 word = noise.word();
            if (refused(word)) continue;
            gpu_write_gp0(word);
            run.push_back(word);
        }
        gpu_write_gp1(ABORT);
    }
    const u32 picture = picture_crc();
    start();
    for (const std::vector<u32>& run : runs) {
        gpu_write_gp0_words(reinterpret_cast<const u8*>(run.data()), 0, RUN);
        gpu_write_gp1(ABORT);
    }
    EXPECT_EQ(picture_crc(), picture);
}

class GpuStreamAtScale : public testing::TestWithParam<int> {};

TEST_P(GpuStreamAtScale, SurvivesNoise) {
    start();
    gr_set_scale(GetParam());
    if (GetParam() > 1) {
        gr_wide_configure(428, 54);
        gr_wide_set_target(0);
        gr_set_texture_filter(1);
    }
    Noise noise;
    for (int i = 0; i < WORDS / (GetParam() == 1 ? 1 : 16); i++) {
        if (GetParam() > 1 && i % 8 == 0) {
            const auto position = [&] { return i32(noise.word()) >> 4; };
            GpuShape triangle;
            triangle.textured = triangle.exact = triangle.perspective = true;
            triangle.rules.area = vram_rect(0, 0, 64, 16);
            for (GpuCorner& corner : triangle.corner) {
                const i32 x = position(), y = position();
                corner = texel_corner(x >> 16, y >> 16, x & 0xFF, y & 0xFF);
                corner.exact_x = x, corner.exact_y = y, corner.weight = x & 1 ? 1 : 1e-30f;
            }
            gr_draw(triangle);
        }
        const u32 word = noise.word();
        if (!refused(word)) gpu_write_gp0(word);
        noise.neighbors();
    }
    gr_wide_configure(0, 0);
    gr_set_scale(1);
}

// With scale 2, the renderer also draws on an enlarged surface and a wide surface.
INSTANTIATE_TEST_SUITE_P(Scales, GpuStreamAtScale, testing::Values(1, 2));

} // namespace
