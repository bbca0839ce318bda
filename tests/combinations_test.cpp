// Tests that features which work alone also work together. All tests show the same moment on the title's river: with each
// renderer, in 4:3 and in widescreen, and with enhancements that players turn on.
//
// Needs a display. If there is none, a virtual one is started.
#include "runtime/frame/frame.h"
#include "runtime/frame_generation/frame_generation.h"
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"
#include "runtime/host/program/start_steps.h"
#include "runtime/media/boot_program.h"
#include "runtime/mods/enhancements.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/resolution/resolution.h"
#include "runtime/state/savestate.h"
#include "runtime/window/picture.h"
#include "runtime/window/screenshot.h"
#include "tests/display_rig.h"
#include "tests/program_rig.h"
#include "tests/state_rig.h"

#include <gtest/gtest.h>
#include <stb/stb_image.h>

namespace {

enum Addition { NOTHING, STEADY_GEOMETRY, XBR, GENERATED };

// The mean colors of squares of 16 pixels. With these, slightly shifted edges don't matter.
using Mosaic = std::vector<int>;

constexpr int SQUARE = 16, WINDOW_HEIGHT = 480;

Mosaic read_mosaic(const std::string& path) {
    int w = 0, h = 0;
    stbi_uc* pixels = stbi_load(path.c_str(), &w, &h, nullptr, 3);
    if (!pixels) return {};
    const int columns = w / SQUARE, rows = h / SQUARE;
    Mosaic mosaic(size_t(columns * rows * 3));
    for (int y = 0; y < rows * SQUARE; y++)
        for (int x = 0; x < columns * SQUARE; x++)
            for (int c = 0; c < 3; c++)
                mosaic[size_t((y / SQUARE * columns + x / SQUARE) * 3 + c)] += pixels[(y * w + x) * 3 + c];
    for (int& color : mosaic) color /= SQUARE * SQUARE;
    stbi_image_free(pixels);
    return mosaic;
}

// Returns how many values out of 1000 differ by more than `apart`.
int differing(const Mosaic& a, const Mosaic& b, int apart) {
    if (a.empty() || a.size() != b.size()) return 1000;
    int count = 0;
    for (size_t i = 0; i < a.size(); i++) count += std::abs(a[i] - b[i]) > apart;
    return (count * 1000 + int(a.size()) - 1) / int(a.size());
}

class River : public testing::TestWithParam<bool> {
protected:
    static void SetUpTestSuite() {
        const std::string state = folder() / "river.pst";
        ProcessStart sail;
        sail.arguments = {"bin/run_exe", "--disc", "title/title.cue", "--seconds", "13", "--save", state, "--pad", SAIL};
        process_run(sail, 600000);
        s_state = busy::read(state);

        s_cpu = machine_init("guest/openbios.bin", nullptr);
        cdrom_init("title/title.cue");
        expect_boot_program(find_boot_program("title/title.cue"));
        Start start;
        start.title = PSXTovelV4::load_game_config("bin/disc/game.toml");
        describe_screen(start);
    }

    // Loads the state, and captures the window some frames later.
    static Mosaic shoot(int renderer, Addition addition) {
        const bool wide = GetParam();
        g_video_aspect_num = wide ? 21 : 4;
        g_video_aspect_den = wide ? 9 : 3;
        gr_set_backend(renderer);
        gr_set_scale(1);
        gr_set_texture_filter(addition == XBR ? 3 : 0);
        gpu_init();
        gte_geometry_correction_set(addition == STEADY_GEOMETRY);
        gpu_texture_correction_set(addition == STEADY_GEOMETRY);
        SessionOptions options;
        options.window.title = "combinations test";
        options.window.width = WINDOW_HEIGHT * g_video_aspect_num / g_video_aspect_den;
        EXPECT_TRUE(session_start(options));
        EXPECT_EQ(gr_backend(), renderer);
        if (addition == GENERATED) {
            setenv("PSX_FRAME_GEN_FORCE", "1", 1);
            setenv("PSX_PRESENT_SHOT_GENERATED", "1", 1);
            EXPECT_TRUE(gl_renderer_render_thread_start(2));
            gl_renderer_set_frame_generation(1);
        }

        EXPECT_TRUE(busy::load(s_cpu, s_state));
        g_state_hooks->loaded();
        const std::string path = folder() / "picture.png";
        const u32 shots = present_shot_seq();
        u64 frame = interrupts_vblank_count() + 20;
        busy::run_to_frame(s_cpu, frame, sdl_vblank_present);
        present_shot_request(path.c_str());
        for (int more = 0; more < 20 && present_shot_seq() == shots; more++)
            busy::run_to_frame(s_cpu, ++frame, sdl_vblank_present);

        if (addition == GENERATED) {
            gl_renderer_set_frame_generation(0);
            gl_renderer_render_thread_stop();
            unsetenv("PSX_PRESENT_SHOT_GENERATED");
        }
        session_end();
        const Mosaic mosaic = read_mosaic(path);
        std::filesystem::remove(path);
        return mosaic;
    }

    static const std::filesystem::path& folder() {
        static const TempFolder folder;
        return folder.path;
    }
    static inline StateBytes s_state;
    static inline CPUState* s_cpu;
};

TEST_P(River, LooksTheSameWithEveryRenderer) {
    // Some renderers round where others truncate. Translucent water has many layers, which add up these differences.
    const Mosaic software = shoot(GR_SOFTWARE, NOTHING), opengl = shoot(GR_OPENGL, NOTHING);
    EXPECT_LE(differing(software, opengl, 48), 5);
    EXPECT_LE(differing(software, shoot(GR_VULKAN, NOTHING), 48), 5);

    EXPECT_LE(differing(opengl, shoot(GR_OPENGL, XBR), 8), 1); // the filter does nothing at this scale
    const Mosaic steady = shoot(GR_OPENGL, STEADY_GEOMETRY);
    EXPECT_LE(differing(opengl, steady, 48), 1);
    // If textures were affine, only half as many values would differ.
    EXPECT_GE(differing(opengl, steady, 8), 24);
    EXPECT_LE(differing(opengl, shoot(GR_OPENGL, GENERATED), 48), 50); // a generated picture shows a slightly earlier moment
}

INSTANTIATE_TEST_SUITE_P(Wide, River, testing::Bool());

// --- A title that adapts its resolution to the graphics card, and the mod "Internal resolution" ---

TEST(Resolution, IsAdaptedUnlessThePlayerChoosesIt) {
    const auto is_adapted = [](int chosen) {
        static Start s_start; // the program keeps a pointer to it
        s_start.title.runtime.dynamic_resolution = true;
        s_start.title.runtime.dynamic_resolution_min = 240;
        s_start.settings.internal_resolution.value = 960;
        psx_host_enh_reset();
        psx_host_enh_request_resolution(chosen);
        gr_set_backend(GR_OPENGL);
        EXPECT_EQ(choose_resolution(s_start), GO_ON);
        gpu_init();
        EXPECT_TRUE(session_start({}));
        EXPECT_EQ(apply_look(s_start), GO_ON);
        int on = 0, level, lowest, highest;
        psx_dynres_summary(&on, &level, &lowest, &highest);
        session_end();
        return on != 0;
    };
    EXPECT_TRUE(is_adapted(0));
    EXPECT_FALSE(is_adapted(480));
    EXPECT_TRUE(is_adapted(IR_AUTO));
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
