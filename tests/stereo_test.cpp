// Tests frames for two eyes. They are drawn in two render passes, shown side by side, and left out if there is no time for
// them.
#include "runtime/core/cycles.h"
#include "runtime/core/timers.h"
#include "runtime/include/plugin_api.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/openxr/openxr.h"
#include "runtime/openxr/vr_pose.h"
#include "runtime/present/gl_present.h"
#include "runtime/render/backend.h"
#include "runtime/render_pass/checkpoint.h"
#include "runtime/render_pass/frame_trace.h"
#include "runtime/render_pass/gl_stereo.h"
#include "runtime/render_pass/stereo.h"
#include "runtime/render_pass/stereo_shed_policy.h"
#include "runtime/window/screenshot.h"
#include "runtime/window/window.h"
#include "tests/display_rig.h"
#include "tests/gpu_scenes.h"
#include "tests/guest_rig.h"

#include <SDL3/SDL.h>
#include <cmath>
#include <filesystem>
#include <gtest/gtest.h>
#include <stb/stb_image.h>

namespace {
using gpu_rig::fill;

// --- When there is time ---

TEST(Shedding, RetriesAPairNowAndThen) {
    StereoShedPolicy p;
    p.max_streak = 3;
    stereo_shed_policy_set_budget(&p, 20);
    EXPECT_FALSE(stereo_shed_policy_should_shed(&p, 1000));
    stereo_shed_policy_note_pair(&p, 50, 1000, true);
    for (const u64 start : {1000, 1040}) {
        for (u64 t = start + 10; t < start + 40; t += 10) EXPECT_TRUE(stereo_shed_policy_should_shed(&p, t)) << t;
        EXPECT_FALSE(stereo_shed_policy_should_shed(&p, start + 40)); // tries to draw one pair
        stereo_shed_policy_note_pair(&p, start == 1000 ? 30 : 15, start + 40, true);
    }
    EXPECT_FALSE(stereo_shed_policy_should_shed(&p, 1090)); // the last pair was quick enough
    EXPECT_EQ(p.sheds, 6u);
    EXPECT_EQ(stereo_shed_policy_pair_age_ms(&p, 1180), 100u);
}

TEST(Shedding, EnvironmentValuesAreClamped) {
    const struct {
        const char *probe, *streak, *hysteresis;
        StereoShedPolicy expected;
    } cases[] = {{"1", "0", "0.2", {.probe_interval = 10, .max_streak = 1, .hysteresis = 0.5}},
                 {"nonsense", "0x10", "nan", {.probe_interval = 10, .max_streak = 16, .hysteresis = 0.5}},
                 {"9999", "999", "2", {.probe_interval = 5000, .max_streak = 240, .hysteresis = 1}}};
    for (const auto& c : cases) {
        setenv("PSX_STEREO_SHED_PROBE_MS", c.probe, 1);
        setenv("PSX_STEREO_SHED_MAX_STREAK", c.streak, 1);
        setenv("PSX_STEREO_SHED_HYSTERESIS", c.hysteresis, 1);
        StereoShedPolicy p;
        stereo_shed_policy_configure_from_env(&p);
        EXPECT_EQ(p.probe_interval, c.expected.probe_interval) << c.probe;
        EXPECT_EQ(p.max_streak, c.expected.max_streak) << c.streak;
        EXPECT_EQ(p.hysteresis, c.expected.hysteresis) << c.hysteresis;
    }
    for (const char* name : {"PROBE_MS", "MAX_STREAK", "HYSTERESIS"})
        unsetenv((std::string("PSX_STEREO_SHED_") + name).c_str());
}

// --- Pairs ---

constexpr int WIDTH = 320, HEIGHT = 240, WINDOW_W = 800, WINDOW_H = 400;
constexpr u32 LEFT = 0x0000F8, RIGHT = 0x00F800,
              GUEST = 0xF80000; // colors in the console's order: blue, green, red

struct Stereo : testing::Test {
    CPUState* cpu = power_on();
    RenderStereoRequest request = {sizeof request, 2, 0, 0, WIDTH, HEIGHT};

    Stereo() {
        gr_set_backend(GR_OPENGL);
        gr_set_scale(2);
        gpu_init();
        EXPECT_TRUE(gl_renderer_init_context(g_sdl_window));
        gpu_rig::draw_area(0, 0, 1023, 511);
        fill(0, 0, WIDTH, HEIGHT, GUEST);
        setenv("PSX_STEREO_SHED", "0", 1); // draws every pair, however busy this machine is
        render_pass_reset_session();
    }
    ~Stereo() {
        gl_renderer_shutdown();
        gr_set_backend(GR_SOFTWARE);
    }

    static i32 draw(CPUState* ctx, void*, u32 eye) {
        ctx->write_word(0x80020000, 77 + eye);
        fill(0, 0, WIDTH, HEIGHT, eye ? RIGHT : LEFT);
        return 1;
    }
    RenderStereoStats stats() {
        RenderStereoStats s;
        render_stereo_get_stats(&s);
        return s;
    }

    // The window's colors as 0xRRGGBB: in the middle of its left and right half, and in the bar above the picture.
    struct Seen {
        u32 left, right, bar;
        bool operator==(const Seen&) const = default;
    };
    Seen look() {
        const std::string path = testing::TempDir() + "stereo_test_" + std::to_string(getpid()) + ".png";
        EXPECT_TRUE(present_shot_request(path.c_str()));
        gl_renderer_present_vram(0, 0, WIDTH, HEIGHT, {}, false, false);
        int w = 0, h = 0, channels;
        u8* pixels = stbi_load(path.c_str(), &w, &h, &channels, 3);
        std::filesystem::remove(path);
        if (!pixels) return {};
        const auto at = [&](int x, int y) {
            const u8* p = pixels + (y * w + x) * 3;
            return u32(p[0] & 0xF8) << 16 | u32(p[1] & 0xF8) << 8 | (p[2] & 0xF8);
        };
        const Seen seen = {at(w / 4 + 60, h / 2), at(w * 3 / 4 - 60, h / 2), at(w / 2, 1)};
        stbi_image_free(pixels);
        return seen;
    }
};

TEST_F(Stereo, IsShownSideBySideWithoutChangingTheGuest) {
    const u64 before = state_hash(cpu), cycle = psx_cycle_count;
    const Seen guest = {0x0000F8, 0x0000F8, 0x0000F8};
    EXPECT_EQ(look(), guest);
    EXPECT_EQ(psx_mod_render_stereo_status(), PASS_READY);
    EXPECT_EQ(psx_mod_render_stereo(cpu, &request, draw, nullptr), 1);
    EXPECT_EQ(state_hash(cpu), before);
    EXPECT_EQ(psx_cycle_count, cycle);
    EXPECT_EQ(look(), guest); // showing pairs isn't switched on yet

    EXPECT_EQ(psx_mod_set_stereo_presentation(2), 0);
    EXPECT_EQ(psx_mod_set_stereo_presentation(1), 1);
    EXPECT_EQ(look(), (Seen{0xF80000, 0x00F800, 0}));
    psx_cycle_count += 25 * g_psx_vblank_cycles; // the game has stopped drawing pairs
    EXPECT_EQ(look(), guest);

    const RenderStereoStats s = stats();
    EXPECT_EQ(s.pairs, 1u);
    EXPECT_EQ(s.checkpoints, 1u); // both eyes share one checkpoint
    EXPECT_EQ(s.checkpoints_reused, 1u);
    EXPECT_EQ(s.eye_cycles[0], s.eye_cycles[1]);
    EXPECT_NEAR(s.budget_ms, 2 * double(g_psx_vblank_cycles) / 33868.8 * 0.8, 1e-6);
}

TEST_F(Stereo, IsTracedWithTheEyeThatFailed) {
    setenv("PSX_FRAME_TRACE", "1", 1);
    render_pass_reset_session();
    unsetenv("PSX_FRAME_TRACE");
    EXPECT_EQ(psx_mod_render_stereo(cpu, &request, draw, nullptr), 1);
    EXPECT_EQ(psx_mod_render_stereo(
                  cpu, &request, [](CPUState*, void*, u32 eye) { return i32(!eye); }, nullptr),
              0);
    ASSERT_EQ(g_frame_trace.total(), 2u);
    const FrameTraceRecord &good = *g_frame_trace.get(0), &failed = *g_frame_trace.get(1);
    EXPECT_EQ(good.failed_eye, -1);
    EXPECT_EQ(failed.failed_eye, 1);
    EXPECT_EQ(good.pair, failed.pair);
    render_pass_reset_session();
}

TEST_F(Stereo, KeepsTheLastPairWhenOneFails) {
    psx_mod_set_stereo_presentation(1);
    EXPECT_EQ(psx_mod_render_stereo(cpu, &request, draw, nullptr), 1);
    const struct {
        const char* reason;
        RenderEyeCallback draw;
    } cases[] = {{"eye_refused_or_discarded", [](CPUState* c, void*, u32 eye) { return eye ? 0 : draw(c, nullptr, 1); }},
                 {"eye_abort", [](CPUState* c, void*, u32) { return i32(c->read_byte(0x1F801800)) + 1; }}};
    for (const auto& c : cases) {
        const u64 before = state_hash(cpu);
        EXPECT_EQ(psx_mod_render_stereo(cpu, &request, c.draw, nullptr), 0);
        EXPECT_STREQ(stats().failure, c.reason);
        EXPECT_EQ(state_hash(cpu), before) << c.reason;
        EXPECT_EQ(look(), (Seen{0xF80000, 0x00F800, 0})) << c.reason;
    }
    request.period = 9;
    EXPECT_EQ(psx_mod_render_stereo(cpu, &request, draw, nullptr), 0);
    EXPECT_STREQ(stats().failure, "arguments");
    EXPECT_EQ(stats().refused, 1u);
}

TEST_F(Stereo, CanBeDrawnIntoMemory) {
    const RenderPassRequest area = {sizeof area, 0, 0, 0, 64, 32};
    std::vector<u8> pixels(64 * 32 * 8);
    static int s_runs;
    const RenderPassCallback callback = [](CPUState* c, void* eye, u32) { return s_runs++, draw(c, nullptr, eye != nullptr); };
    const auto capture = [&](size_t bytes) {
        return psx_mod_render_capture_rgba_pair(cpu, &area, callback, nullptr, this, pixels.data(), u32(bytes));
    };
    EXPECT_EQ(capture(pixels.size() - 1), 0);
    EXPECT_EQ(s_runs, 0);
    ASSERT_EQ(capture(pixels.size()), 1);
    const u8 *left = pixels.data(), *right = left + 64 * 32 * 4;
    EXPECT_TRUE(left[0] >= 0xF8 && left[1] == 0 && right[0] == 0 && right[1] >= 0xF8);
}

TEST_F(Stereo, MayBeDrawnInAModsOwnProjection) {
    psx_mod_set_stereo_presentation(1);
    psx_mod_set_render_projective(1);
    const RenderEyeCallback draw_ground = [](CPUState*, void*, u32 eye) {
        gpu_scenes::ground(eye ? 31 << 5 : 31);
        return 1;
    };
    EXPECT_EQ(psx_mod_render_stereo(cpu, &request, draw_ground, nullptr), 1);
    EXPECT_EQ(look(), (Seen{0xF80000, 0x00F800, 0}));
    psx_mod_set_render_projective(0);
}

// --- Headsets ---

TEST(OpenXr, IsReportedAsMissing) {
    OpenXrStats stats;
    EXPECT_EQ(psx_mod_openxr_enable(1), 0);
    psx_openxr_stats(&stats);
    EXPECT_STREQ(stats.error, "not_compiled");
    EXPECT_EQ(psx_mod_openxr_enable(0), 1);

    const u8 pixel[4] = {};
    OpenXrSurface surface = {sizeof surface, 0, 1, 1, 0, {{}, {0, 0, 0, 1}}, 1, 1, pixel};
    EXPECT_TRUE(psx_openxr_surface_valid(&surface));
    EXPECT_EQ(psx_mod_openxr_surface(&surface), 0);
    surface.pose.orientation[3] = 1.02f;
    EXPECT_FALSE(psx_openxr_surface_valid(&surface));

    OpenXrHands hands = {};
    EXPECT_EQ(psx_mod_openxr_hands(&hands), 0);
    hands.size = sizeof hands;
    EXPECT_EQ(psx_mod_openxr_hands(&hands), 1);
    EXPECT_EQ(hands.tracking, -1);
}

TEST(OpenXr, PosesBecomeCameras) {
    const VrPose ahead = {{0, 0, 0, 1}, {}};
    const double half = std::sqrt(0.5);
    double rotation[9], moved[3];
    EXPECT_FALSE(vr_pose_to_transform({{0, 0, 0, 2}, {}}, ahead, 100, rotation, moved));
    EXPECT_FALSE(vr_pose_to_transform({{0, 0, 0, 1}, {NAN}}, ahead, 100, rotation, moved));
    ASSERT_TRUE(vr_pose_to_transform({{0, 0, 0, 1}, {1, 2, 3}}, ahead, 100, rotation, moved));
    EXPECT_TRUE(moved[0] == 100 && moved[1] == -200 && moved[2] == -300); // the guest's y points down, its z ahead

    // After a turn to the left, what was ahead is on the right.
    GteRenderPose view;
    ASSERT_TRUE(vr_pose_to_view({{0, half, 0, half}, {}}, ahead, 100, {-1, 1, 1, -1}, 320, 240, &view));
    EXPECT_NEAR(view.matrix[2], 1, 1e-9); // the view's x comes from the guest's z
    EXPECT_EQ(view.focal_x, 160 << 16);
    EXPECT_EQ(view.center_x, 0);
    EXPECT_FALSE(vr_pose_to_view(ahead, ahead, 100, {1, 1, 1, -1}, 320, 240, &view));
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    SDL_Init(SDL_INIT_VIDEO);
    gl_renderer_window_attributes();
    g_sdl_window = SDL_CreateWindow("stereo test", WINDOW_W, WINDOW_H, SDL_WINDOW_OPENGL);
    const int failed = RUN_ALL_TESTS();
    SDL_Quit();
    return failed;
}
