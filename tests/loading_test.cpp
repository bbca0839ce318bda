// Tests which frames are fast-forwarded while a game loads, and how movies are skipped.
#include "platform/files.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/frame/frame.h"
#include "runtime/frame/loading.h"
#include "runtime/netplay/netplay.h"
#include "runtime/window/cadence.h"
#include "runtime/window/window.h"
#include "tests/cdrom_rig.h"

#include <gtest/gtest.h>

namespace {

struct Loading : testing::Test {
    TempFolder folder;
    void SetUp() override {
        const std::string image = folder.path / "disc.iso";
        const drive::Bytes sectors(20 * 2048);
        write_file_atomic(image, sectors.data(), sectors.size());
        drive::power_on(image);
        game_start_restore(true);
        load_transitions_arm(true);
    }
    void TearDown() override {
        game_start_restore(false);
        g_turbo_loads_enabled = g_auto_skip_fmv = false;
        movies_configure({});
    }

    // Plays one frame for each letter. The game loads during frames with an 'L'. Returns an 'h' for each frame that was
    // fast-forwarded, and a '.' for each of the others.
    static std::string watch(const std::string& frames) {
        std::string hurried;
        for (const char frame : frames) {
            if (frame == 'L' && !cdrom_data_read_active()) drive::ask(drive::READ);
            if (frame != 'L' && cdrom_data_read_active()) drive::ask(drive::PAUSE);
            hurried += load_is_hurried() ? 'h' : '.';
        }
        return hurried;
    }
};

TEST_F(Loading, IsSpedUpIfItTakesLong) {
    EXPECT_EQ(watch("LLLLLL..."), ".........");
    g_turbo_loads_enabled = true;
    EXPECT_EQ(watch("LLL.LLL.........."), "................."); // these reads are too short
    EXPECT_EQ(watch("LLLLLL........LL."), "...hhhhhhhhh....."); // continues for six frames after the load
    EXPECT_EQ(watch("LLLL..LL......."), "...hhhhhhhhhhh.");     // another load begins during these six frames
    g_netplay_active = 1;
    EXPECT_EQ(watch("LLLLLL"), "......");
    g_netplay_active = 0;
    game_start_restore(false);
    EXPECT_EQ(watch("LLLLLL"), "......");
    EXPECT_EQ(g_load_transitions.get(0)->load, true);
    EXPECT_EQ(g_load_transitions.get(0)->hurried, false);
}

TEST_F(Loading, CountsAsFastForward) {
    g_headless = g_turbo_loads_enabled = true;
    watch("LLLL");
    sdl_vblank_present();
    EXPECT_TRUE(g_is_fast_forwarded);
    g_turbo_loads_enabled = false;
    sdl_vblank_present();
    EXPECT_FALSE(g_is_fast_forwarded);
    g_headless = false;
}

TEST_F(Loading, SkipsMoviesAsTheTitleSays) {
    const auto draw = [] { // sends the movie decoder only the end of a block
        mdec_write(0x1F801820, 0x38000001);
        mdec_write(0x1F801820, 0xFE00FE00);
    };
    loading_reset();
    draw();
    EXPECT_FALSE(movie_is_skipped()); // the option is still off
    g_auto_skip_fmv = true;
    draw();
    EXPECT_FALSE(movie_is_skipped()); // a picture without sound isn't a movie
    MovieRules rules;
    rules.no_xa = true;
    movies_configure(rules);
    sio_set_pad_state_slot(0, PAD_NO_BUTTONS);
    draw();
    for (const bool skipped : {true, true, true, true, false}) EXPECT_EQ(movie_is_skipped(), skipped);
    EXPECT_EQ(sio_get_pad_buttons_slot(0), 0xFFF7);

    rules.total_table = 0x80100000;
    rules.movie_id = 0x80100100;
    movies_configure(rules);
    psx_write_byte(rules.movie_id, 5);
    draw();
    EXPECT_TRUE(movie_is_skipped());
    EXPECT_EQ(psx_read_half(rules.total_table + 2 * 5), 3u);
}

} // namespace
