// Pictures between the guest's frames, with a camera that flies sideways past a square.
#include "runtime/frame_generation/frame_generation.h"
#include "runtime/present/gl_present.h"
#include "tests/gl_rig.h"

#include "runtime/frame/screenshot.h"
#include "runtime/host/window.h"

#include <filesystem>
#include <stb/stb_image.h>

using namespace gl_rig;

namespace {

constexpr int H = 256, DEPTH = 1024;

// A triangle in the world, as the chip and the geometry engine would tell it.
void triangle(u32 first_id, const i32 at[3][2], i32 camera, int top, u16 color) {
    u32 ids[3];
    i32 seen[9], planes[3], x[3], y[3];
    for (int i = 0; i < 3; i++) {
        ids[i] = first_id + u32(i);
        seen[3 * i] = at[i][0] - camera, seen[3 * i + 1] = at[i][1], seen[3 * i + 2] = DEPTH;
        planes[i] = H;
        x[i] = 160 + seen[3 * i] * H / DEPTH;
        y[i] = top + 120 + seen[3 * i + 1] * H / DEPTH;
    }
    gl_renderer_fg_source(ids, seen, planes, x, y);
    gr_draw_flat_triangle(x[0], y[0], x[1], y[1], x[2], y[2], color);
}

void frame(i32 camera, int top) {
    gr_set_semi_transparency(0, 0);
    gr_set_draw_area(0, top, 319, top + 239);
    gr_fill_rect(0, top, 320, 240, 0);
    // Ground of many small pieces, all in one colour, and a square that stands out.
    for (int i = -16; i < 16; i++) {
        const i32 x = i * 64, ground[2][3][2] = {{{x, 200}, {x + 64, 200}, {x, 400}},
                                                 {{x + 64, 200}, {x, 400}, {x + 64, 400}}};
        for (int half = 0; half < 2; half++)
            triangle(u32(i + 17) * 8 + u32(half) * 4, ground[half], camera, top, 31 << 5);
    }
    const i32 square[2][3][2] = {{{-64, -200}, {64, -200}, {-64, 0}}, {{64, -200}, {-64, 0}, {64, 0}}};
    for (int half = 0; half < 2; half++) triangle(1000 + u32(half) * 4, square[half], camera, top, 31);
}

// Where the square begins in a picture of the window; -1: there is none.
int left_edge(const std::string& path) {
    int w = 0, h = 0, edge = -1;
    if (stbi_uc* pixels = stbi_load(path.c_str(), &w, &h, nullptr, 3)) {
        for (int x = w - 1; x >= 0; x--)
            if (pixels[(200 * w + x) * 3] > 200) edge = x;
        stbi_image_free(pixels);
    }
    return edge;
}

class Generation : public testing::TestWithParam<FgMethod> {};

TEST_P(Generation, MovesTheWorldWithTheCamera) {
    setenv("PSX_FRAME_GEN_FORCE", "1", 1);
    setenv("PSX_PRESENT_SHOT_GENERATED", "1", 1);
    const Renderer renderer(2);
    g_sdl_window = g_window; // for screenshots
    ASSERT_TRUE(gl_renderer_render_thread_start(2));
    gl_renderer_set_frame_generation_method(GetParam());
    gl_renderer_set_frame_generation(1);
    gl_renderer_frame_gen_configure(60, 60);
    gl_renderer_render_thread_frame_boundary();

    const std::string path = testing::TempDir() + "gl_generation_test.png";
    std::filesystem::remove(path);
    constexpr i32 STEP = 64; // 16 of the console's pixels, 32 of the window's
    u64 generated = 0;
    i32 camera = -320;
    u32 shots = present_shot_seq();
    for (int i = 0; i < 40 && present_shot_seq() == shots; i++) {
        camera += STEP;
        if (camera > 320) camera = -320;
        const int top = i % 2 * 240;
        frame(camera, top);
        if (i == 6) present_shot_request(path.c_str());
        for (int vblank = 0; vblank < 4; vblank++) {
            gl_renderer_present_vram(0, top, 320, 240, false, false);
            gl_renderer_render_thread_frame_boundary();
        }
        gl_renderer_frame_gen_counts(&generated, nullptr);
    }
    char report[4096];
    gl_renderer_frame_gen_json(report, sizeof report);
    EXPECT_GT(generated, 0u) << report;
    ASSERT_TRUE(std::filesystem::exists(path)) << report;
    // The guest's own pictures have the square's edge at 32 pixels from one to the next.
    const int edge = left_edge(path), beside = edge % 32;
    EXPECT_TRUE(edge >= 0 && beside > 2 && beside < 30) << edge << " " << report;
    gl_renderer_set_frame_generation(0);
    gl_renderer_render_thread_stop();
    g_sdl_window = nullptr;
}

INSTANTIATE_TEST_SUITE_P(Method, Generation, testing::Values(FG_REDRAW, FG_REPROJECTION));

} // namespace

int main(int argc, char** argv) { return gl_rig::run_tests(argc, argv); }
