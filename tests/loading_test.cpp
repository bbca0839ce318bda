// Tests which frames are fast-forwarded while a game loads, and how movies are skipped.
#include "platform/files.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/frame/frame.h"
#include "runtime/frame/loading.h"
#include "runtime/hooks/vsync_query.h"
#include "runtime/netplay/netplay.h"
#include "runtime/window/cadence.h"
#include "runtime/window/window.h"
#include "tests/cdrom_rig.h"

#include <gtest/gtest.h>

namespace {

struct Loading : testing::Test {
    TempFolder folder;
    CPUState* cpu;
    void SetUp() override {
        const std::string image = folder.path / "disc.iso";
        const drive::Bytes sectors(20 * 2048);
        write_file_atomic(image, sectors.data(), sectors.size());
        cpu = ::power_on();
        cdrom_init(image.c_str());
        i_mask = 0;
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

// The title's routine that polls for the vertical blank is called in a loop until the drive interrupts.
TEST_F(Loading, SkipsTheTimeInWhichTheGameOnlyPolls) {
    using namespace mips;
    enum : u32 { QUERY = 0x80010000, CALL = 0x80011000, STATUS = 0x80012000, TIMER = 0x80012004 };
    place(QUERY, {jr(RA), NOP});
    place(CALL, {3u << 26 | (QUERY >> 2 & 0x3FFFFFF), NOP, jr(ZERO), NOP});
    place(STATUS, {0x1F801814, 0x1F801110});
    psx_vsync_query_hle_configure({QUERY, 0, STATUS, TIMER, 0});
    const auto poll = [this] {
        const u64 began = psx_cycle_count;
        run_from(cpu, CALL);
        return psx_cycle_count - began;
    };
    i_mask = 1 << IRQ_CDROM;
    poll(); // fills the instruction cache
    const u64 usual = poll();
    drive::ask(drive::READ);
    drive::listen();
    EXPECT_EQ(poll(), usual) << "a call from elsewhere";
    drive::listen();
    const u64 time_per_sector = drive::listen().cycles;
    psx_vsync_query_hle_add_event_horizon_site(CALL + 8);
    u64 time = 0;
    int polls = 0;
    for (; !drive::line() && polls < 10; polls++) time += poll();
    EXPECT_LT(polls, 10);
    EXPECT_NEAR(double(time), double(time_per_sector), 10.0 * double(usual)) << "the drive itself isn't faster";
    drive::acknowledge();
    drive::ask(drive::PAUSE);
    EXPECT_EQ(poll(), usual);
    psx_vsync_query_hle_configure({});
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
