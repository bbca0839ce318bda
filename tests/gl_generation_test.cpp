// Tests the pictures that are generated between the guest's frames, with a camera that flies sideways past a square.
#include "runtime/frame_generation/frame_generation.h"
#include "runtime/present/gl_present.h"
#include "tests/gl_rig.h"

#include "runtime/window/screenshot.h"
#include "runtime/window/window.h"
#include "tests/temp_folder.h"

#include <filesystem>
#include <stb/stb_image.h>
#include <thread>

using namespace gl_rig;

namespace {

constexpr int H = 256, DEPTH = 1024;

bool s_large_area; // whether the drawing area reaches to the end of VRAM

// Returns the rules for a frame whose buffer begins at row `top`.
GpuRules rules(int top, int blending = -1) {
    return {.blending = blending,
            .area = s_large_area ? VramRect{0, top, VRAM_W - 1, VRAM_H - 1} : vram_rect(0, top, 320, 240)};
}

// Draws a triangle in the world, with everything that the GPU and the geometry engine would pass on.
void triangle(const u32 (&ids)[3], const i32 at[3][2], i32 camera, int top, u16 color, i32 depth = DEPTH) {
    GpuShape shape;
    shape.seen = true;
    shape.rules = rules(top);
    for (int i = 0; i < 3; i++) {
        const i32 x = at[i][0] - camera, y = at[i][1];
        GpuCorner& c = shape.corner[i] = plain_corner(160 + x * H / depth, top + 120 + y * H / depth, color);
        c.id = ids[i];
        c.seen_x = x, c.seen_y = y, c.seen_z = depth;
        c.plane = H;
    }
    gr_draw(shape);
}

void triangle(u32 first_id, const i32 at[3][2], i32 camera, int top, u16 color) {
    triangle({first_id, first_id + 1, first_id + 2}, at, camera, top, color);
}

// Draws a barge that moves half as fast as the camera. Its large part and its small part share corners, but not their color.
constexpr int BARGE_Y = 150, STERN = 15, LAMP = 10;
void barge(i32 camera, int top) {
    const i32 left = camera / 2 - 400, ends[] = {left, left + 500, left + 500 + STERN * DEPTH / H};
    for (u32 part = 0; part < 2; part++) {
        const i32 a = ends[part], b = ends[part + 1],
                  at[2][3][2] = {{{a, 80}, {b, 80}, {a, 160}}, {{b, 80}, {a, 160}, {b, 160}}};
        const u32 id = 2000 + part * 2;
        triangle({id, id + 2, id + 1}, at[0], camera, top, part ? 31 << 10 | 31 << 5 : 31 << 10);
        triangle({id + 2, id + 1, id + 3}, at[1], camera, top, part ? 31 << 10 | 31 << 5 : 31 << 10);
    }
    // The lamp has corners of its own. It can swing, but isn't moving right now.
    const i32 a = -120, b = a + LAMP * DEPTH / H,
              at[2][3][2] = {{{a, 100}, {b, 100}, {a, 140}}, {{b, 100}, {a, 140}, {b, 140}}};
    triangle({2100, 2101, 2102}, at[0], camera, top, 31);
    triangle({2101, 2102, 2103}, at[1], camera, top, 31);
}

// Draws a translucent letter in the square's path. Its blue is added to the colors below.
constexpr int LETTER_X = 150, LETTER_Y = 75, LETTER = 20;
void letter(int top) {
    const int x = LETTER_X, y = top + LETTER_Y, right = x + LETTER, bottom = y + LETTER;
    constexpr u16 BLUE = 10 << 10;
    gr_draw_flat_triangle(x, y, right, y, x, bottom, BLUE, rules(top, 1));
    gr_draw_flat_triangle(right, y, x, bottom, right, bottom, BLUE, rules(top, 1));
}

constexpr int WIDE = 400, MARGIN = 40;

void world(i32 camera, int top) {
    // The ground consists of many small pieces in a single color. The square has a color that stands out.
    for (int i = -16; i < 16; i++) {
        const i32 x = i * 64, ground[2][3][2] = {{{x, 200}, {x + 64, 200}, {x, 400}}, {{x + 64, 200}, {x, 400}, {x + 64, 400}}};
        for (int half = 0; half < 2; half++) triangle(u32(i + 17) * 8 + u32(half) * 4, ground[half], camera, top, 31 << 5);
    }
    const i32 square[2][3][2] = {{{-64, -200}, {64, -200}, {-64, 0}}, {{64, -200}, {-64, 0}, {64, 0}}};
    for (int half = 0; half < 2; half++) triangle(1000 + u32(half) * 4, square[half], camera, top, 31);
    barge(camera, top);
    letter(top);
}

void frame(i32 camera, int top, bool wide) {
    if (wide) {
        gr_wide_set_target(0);
        gr_wide_clear(0, top, 240, 0);
    }
    gr_fill_rect(0, top, 320, 240, 0);
    world(camera, top);
}

struct Shot {
    int square;      // left edge of the square, or -1 if there is none
    int letter_blue; // amount of blue in the middle of the letter
    int stern, lamp; // number of columns that each of them covers
    int ground, sky; // amount of green at the window's left edge, below and above the horizon
};
Shot look_at(const std::string& path) {
    Shot shot = {-1, 0, 0, 0, 0, 0};
    int w = 0, h = 0;
    stbi_uc* pixels = stbi_load(path.c_str(), &w, &h, nullptr, 3);
    if (!pixels) return shot;
    const auto at = [&](int x, int y) { return pixels + (y * w + x) * 3; };
    for (int x = w - 1; x >= 0; x--) {
        if (at(x, 220)[0] > 200) shot.square = x;
        shot.stern += at(x, 2 * BARGE_Y)[1] > 200;
        shot.lamp += at(x, 2 * BARGE_Y)[0] > 200;
    }
    shot.letter_blue = at(2 * LETTER_X + LETTER, 2 * LETTER_Y + LETTER)[2];
    shot.ground = at(2, 400)[1], shot.sky = at(2, 40)[1];
    stbi_image_free(pixels);
    return shot;
}

struct Scene {
    FgMethod method;
    bool wide, glows = false;
};
class Generation : public testing::TestWithParam<Scene> {};

TEST_P(Generation, MovesTheWorldWithTheCamera) {
    setenv("PSX_FRAME_GEN_FORCE", "1", 1);
    setenv("PSX_PRESENT_SHOT_GENERATED", "1", 1);
    const Renderer renderer(2);
    g_sdl_window = g_window; // needed for screenshots
    ASSERT_TRUE(gl_renderer_render_thread_start(2));
    gl_renderer_set_frame_generation_method(GetParam().method);
    gl_renderer_set_frame_generation(1);
    gl_renderer_frame_gen_configure(60, 60);
    gl_renderer_render_thread_frame_boundary();

    const TempFolder folder;
    const std::string path = folder.path / "picture.png";
    const bool wide = GetParam().wide, glows = GetParam().glows;
    if (wide) gr_wide_configure(WIDE, MARGIN);
    gl_renderer_set_bloom(glows ? 2 : 0);
    gl_renderer_set_bloom_threshold(0.1f);
    constexpr i32 STEP = 64; // 16 of the console's pixels, 32 of the window's
    u64 generated = 0;
    i32 camera = -320;
    u32 shots = present_shot_seq();
    for (int i = 0; i < 40 && present_shot_seq() == shots; i++) {
        camera += STEP;
        if (camera > 320) camera = -320;
        const int top = i % 2 * 240;
        frame(camera, top, wide);
        if (i == 6) present_shot_request(path.c_str());
        for (int vblank = 0; vblank < 2; vblank++) {
            if (wide)
                gl_renderer_present_wide_fbo(0, top, 320, 240, {}, false);
            else
                gl_renderer_present_vram(0, top, 320, 240, {}, false, false);
            gl_renderer_render_thread_frame_boundary();
        }
        gl_renderer_frame_gen_counts(&generated, nullptr);
    }
    char report[4096];
    gl_renderer_frame_gen_json(report, sizeof report);
    EXPECT_GT(generated, 0u) << report;
    ASSERT_TRUE(std::filesystem::exists(path)) << report;
    EXPECT_NE(std::string(report).find("\"reproject_fallback\":0,"), std::string::npos) << report;
    const Shot shot = look_at(path);
    EXPECT_GE(shot.square, 0) << report;
    EXPECT_GT(shot.ground, 200);
    EXPECT_EQ(shot.sky, 0);
    if (!wide) {
        // In the guest's own pictures, the left edge of the square is always at a multiple of 32 pixels.
        const int beside = shot.square % 32;
        EXPECT_TRUE(beside > 2 && beside < 30) << shot.square << " " << report;
        if (glows)
            EXPECT_GT(shot.letter_blue, 100) << "as it does in the guest's own pictures";
        else
            EXPECT_NEAR(shot.letter_blue, 82, 8) << "added once";
        EXPECT_NEAR(shot.stern, 2 * STERN, 3) << "what moves by itself stays whole";
        EXPECT_NEAR(shot.lamp, 2 * LAMP, 3) << "and so does what lies on it";
    }
    gl_renderer_set_bloom(0);
    gl_renderer_set_frame_generation(0);
    gl_renderer_render_thread_stop();
    g_sdl_window = nullptr;
}

void show(int top) {
    for (int vblank = 0; vblank < 2; vblank++) {
        gl_renderer_present_vram(0, top, 320, 240, {}, false, false);
        gl_renderer_render_thread_frame_boundary();
    }
}

// Waits until more pictures have been generated, but no longer than about 5 seconds.
u64 wait_for_generated(u64 before) {
    u64 generated = before;
    for (int wait = 0; wait < 5000 && generated == before; wait++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        gl_renderer_frame_gen_counts(&generated, nullptr);
    }
    return generated;
}

void show_texture(int x, int y, int colors, int clut_y, int top) {
    const u16 page = u16(x / 64 | y / 256 << 4 | colors << 7);
    gr_draw_textured_triangle(20, top + 20, 0, 0, 60, top + 20, 40, 0, 20, top + 60, 0, 40, 512, u16(clut_y), page, rules(top));
}

// The following functions are different ways to end a frame. The last three read pixels that will have changed when the frame
// is drawn again.
void nothing(int) {}
void new_texture(int top) {
    gr_fill_rect(640, 0, 64, 64, u16(top));
    show_texture(640, 0, 2, 0, top);
}
void haze(int top) { gr_copy_rect(100, top + 100, 104, top + 100, 64, 8); }
void trail(int top) { show_texture(0, top ? 0 : 256, 2, 0, top); }
void palettes(int top) {
    for (const int from : {500, 501}) {
        gr_copy_rect(512, from, 512, 502, 16, 1);
        show_texture(640, 0, 0, 502, top);
    }
}

TEST(Generation, LeavesOutFramesThatCantBeDrawnAgain) {
    setenv("PSX_FRAME_GEN_FORCE", "1", 1);
    const Renderer renderer(1);
    ASSERT_TRUE(gl_renderer_render_thread_start(2));
    gl_renderer_frame_gen_configure(60, 60);
    const struct {
        const char* name;
        void (*finish)(int top);
        bool smooth;
    } cases[] = {{"nothing", nothing, true},
                 {"new texture", new_texture, true},
                 {"haze", haze, false},
                 {"trail", trail, false},
                 {"palettes", palettes, false}};
    for (const auto& c : cases) {
        gl_renderer_set_frame_generation(1);
        u64 before = 0, after = 0;
        gl_renderer_frame_gen_counts(&before, nullptr);
        for (int i = 0; i < 8; i++) {
            const int top = i % 2 * 256;
            frame(i * 16, top, false);
            c.finish(top);
            show(top);
        }
        gl_renderer_set_frame_generation(0);
        gl_renderer_frame_gen_counts(&after, nullptr);
        EXPECT_EQ(after > before, c.smooth) << c.name;
    }
    gl_renderer_render_thread_stop();
}

// Games shake the screen by moving the displayed part of VRAM, a little less each time. When the shaking ends, a television
// hides the first lines.
TEST(Generation, ContinuesAfterTheScreenShakes) {
    setenv("PSX_FRAME_GEN_FORCE", "1", 1);
    const Renderer renderer(1);
    ASSERT_TRUE(gl_renderer_render_thread_start(2));
    gl_renderer_set_frame_generation(1);
    gl_renderer_frame_gen_configure(60, 60);
    for (int i = 0; i < 16; i++) {
        const int top = i % 2 * 240, aside = std::max(8 - i, 0), hidden = i < 12 ? 0 : 8;
        frame(i * 16, top, false);
        show((top ? top - aside : aside) + hidden);
    }
    gl_renderer_render_thread_stop();
    char report[4096];
    gl_renderer_frame_gen_json(report, sizeof report);
    EXPECT_NE(std::string(report).find("\"noplan_why\":\"\""), std::string::npos) << report;
    gl_renderer_set_frame_generation(0);
}

// Some games let the drawing area extend far beyond the buffer.
TEST(Generation, FindsBuffersInLargerDrawingAreas) {
    setenv("PSX_FRAME_GEN_FORCE", "1", 1);
    const Renderer renderer(1);
    ASSERT_TRUE(gl_renderer_render_thread_start(2));
    gl_renderer_set_frame_generation(1);
    gl_renderer_frame_gen_configure(60, 60);
    s_large_area = true;
    for (int i = 0; i < 8; i++) {
        const int top = i % 2 * 256;
        world(i * 16, top);
        show(top);
    }
    s_large_area = false;
    gl_renderer_render_thread_stop();
    char report[4096];
    gl_renderer_frame_gen_json(report, sizeof report);
    EXPECT_EQ(std::string(report).find("\"place_camera\":0,"), std::string::npos) << report;
    gl_renderer_set_frame_generation(0);
}

TEST(Generation, KeepsNearWallsWhole) {
    setenv("PSX_FRAME_GEN_FORCE", "1", 1);
    setenv("PSX_PRESENT_SHOT_GENERATED", "1", 1);
    const Renderer renderer(2);
    g_sdl_window = g_window;
    ASSERT_TRUE(gl_renderer_render_thread_start(2));
    gl_renderer_set_frame_generation_method(FG_REPROJECTION);
    gl_renderer_set_frame_generation(1);
    gl_renderer_frame_gen_configure(60, 60);
    const TempFolder folder;
    const std::string path = folder.path / "picture.png";
    u64 generated = 0;
    gl_renderer_frame_gen_counts(&generated, nullptr);
    for (int i = 0; i < 8; i++) {
        const int top = i % 2 * 256;
        const i32 camera = i * 64 - 256;
        frame(camera, top, false);
        if (i == 6) {
            const i32 wall[2][3][2] = {{{-22, -150}, {278, -150}, {-22, 50}}, {{278, -150}, {-22, 50}, {278, 50}}};
            triangle({3000, 3001, 3002}, wall[0], camera, top, 31 << 10, DEPTH / 2);
            triangle({3001, 3002, 3003}, wall[1], camera, top, 31 << 10, DEPTH / 2);
            present_shot_request(path.c_str());
        } else { // corner 3000 of this shape is mistaken for the wall's, though it is elsewhere
            const i32 edge[3][2] = {{38, -150}, {278, -150}, {278, -140}};
            triangle({3000, 3001, 3004}, edge, camera, top, 31 << 10, DEPTH / 2);
        }
        show(top);
        if (i > 2) generated = wait_for_generated(generated);
    }
    int w = 0, h = 0;
    stbi_uc* const pixels = stbi_load(path.c_str(), &w, &h, nullptr, 3);
    ASSERT_TRUE(pixels);
    int holes = 0;
    for (int y = 120; y < 260; y++)
        for (int x = 220; x < 2 * LETTER_X; x++) holes += pixels[(y * w + x) * 3 + 2] < 200;
    stbi_image_free(pixels);
    EXPECT_EQ(holes, 0);
    gl_renderer_set_frame_generation(0);
    gl_renderer_set_frame_generation_method(FG_REDRAW);
    gl_renderer_render_thread_stop();
    g_sdl_window = nullptr;
}

// Games start to draw the next frame as soon as the display has switched buffers. However, the switch is presented one vertical
// blank later.
TEST(Generation, ShowsBackgroundsThatWereOverwritten) {
    setenv("PSX_FRAME_GEN_FORCE", "1", 1);
    setenv("PSX_PRESENT_SHOT_GENERATED", "1", 1);
    const Renderer renderer(1);
    g_sdl_window = g_window;
    ASSERT_TRUE(gl_renderer_render_thread_start(2));
    gl_renderer_set_frame_generation(1);
    gl_renderer_frame_gen_configure(120, 60); // three generated pictures between two frames; all but the first are drawn late
    const TempFolder folder;
    const std::string path = folder.path / "picture.png";
    constexpr u16 PAINTED = 31 << 10, NEXT = 31;
    gr_fill_rect(640, 0, 320, 240, PAINTED);
    u64 generated = 0;
    const u32 shots = present_shot_seq();
    for (int i = 0; i < 40 && present_shot_seq() == shots; i++) {
        const int top = i % 2 * 256;
        gr_copy_rect(640, 0, 0, top, 320, 240);
        const i32 ground[3][2] = {{0, 200}, {64, 200}, {0, 400}};
        triangle(1, ground, i * 16, top, 31 << 5);
        gr_fill_rect(0, 256 - top, 320, 240, NEXT);
        show(top);
        if (i > 4) generated = wait_for_generated(generated);
        if (i == 6) present_shot_request(path.c_str());
    }
    int w = 0, h = 0;
    stbi_uc* const pixels = stbi_load(path.c_str(), &w, &h, nullptr, 3);
    ASSERT_TRUE(pixels);
    EXPECT_GT(pixels[2], 200);
    EXPECT_EQ(pixels[0], 0);
    stbi_image_free(pixels);
    gl_renderer_set_frame_generation(0);
    gl_renderer_render_thread_stop();
    g_sdl_window = nullptr;
}

INSTANTIATE_TEST_SUITE_P(Scenes, Generation,
                         testing::Values(Scene{FG_REDRAW, false}, Scene{FG_REPROJECTION, false}, Scene{FG_REDRAW, true},
                                         Scene{FG_REPROJECTION, true}, Scene{FG_REDRAW, false, true}));

} // namespace

int main(int argc, char** argv) { return gl_rig::run_tests(argc, argv); }
