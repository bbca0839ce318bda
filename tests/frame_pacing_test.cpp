// Tests when frames are due. That depends on the refresh rates of the guest and the display, and on the host's clock.
#include "runtime/frame/frame_pacer.h"
#include "runtime/present/present_image_ring.h"
#include "runtime/present/video_telemetry.h"
#include "runtime/window/cadence.h"

#include <gtest/gtest.h>

namespace {

constexpr double NTSC = 1000 / 59.94, PAL = 20;

struct DisplayCase {
    const char* what;
    double guest_ms, panel_hz;
    int vsync;
    double paced_ms;
    int swap_interval;
};
const DisplayCase DISPLAYS[] = {
    {"practically the guest's rate: the display's own", NTSC, 60, VSYNC_ON, 1000 / 60.0, 1},
    {"a little slower", NTSC, 59, VSYNC_ON, 1000 / 59.0, 1},
    {"faster than the guest", PAL, 60, VSYNC_ON, PAL, 1},
    {"much faster, adaptive", NTSC, 144, VSYNC_ADAPTIVE, NTSC, -1},
    {"slower than the guest: it would hold the game back", NTSC, 50, VSYNC_ON, NTSC, 0},
    {"not known", NTSC, 0, VSYNC_ON, NTSC, 0},
    {"a display that follows the game", NTSC, 60, VSYNC_VARIABLE_REFRESH, 1000 / 60.0, 0},
    {"off", NTSC, 60, VSYNC_OFF, 1000 / 60.0, 0},
};

TEST(Cadence, FollowsTheDisplayOnlyWhenItRunsAtTheGuestsRate) {
    for (const DisplayCase& c : DISPLAYS) {
        const double paced = paced_period_ms(c.guest_ms, c.panel_hz);
        EXPECT_DOUBLE_EQ(paced, c.paced_ms) << c.what;
        EXPECT_EQ(swap_interval_for(c.vsync, paced, c.panel_hz), c.swap_interval) << c.what;
    }
}

struct PacerCase {
    const char* what;
    u64 deadline, now;
    bool wait;
    u64 next;
};
const PacerCase MOMENTS[] = {
    {"the first frame", 0, 5000, false, 5100},
    {"early", 1000, 950, true, 1100},
    {"on time", 1000, 1000, false, 1100},
    {"late: the next frames catch up", 1000, 2199, false, 1100},
    {"much too late: a new beat", 1000, 2200, false, 2300},
};

TEST(FramePacer, CatchesUpWithShortDelaysOnly) {
    for (const PacerCase& c : MOMENTS) {
        const PacerStep step = frame_pacer_step(c.deadline, c.now, 100);
        EXPECT_EQ(step.wait, c.wait) << c.what;
        EXPECT_EQ(step.next_deadline, c.next) << c.what;
    }
}

TEST(FramePacer, SleepsWholeMillisecondsAndNeverTheLast) {
    EXPECT_EQ(frame_pacing_sleep_ms(0, 16600, 1000000, 20000), 15u);
    EXPECT_EQ(frame_pacing_sleep_ms(0, 90000, 1000000, 20000), 19u); // at most a period at a time
    EXPECT_EQ(frame_pacing_sleep_ms(0, 1999, 1000000, 20000), 0u);
    EXPECT_EQ(frame_pacing_sleep_ms(5, 5, 1000000, 20000), 0u);
    EXPECT_EQ(frame_pacing_sleep_ms(0, 5, 0, 20000), 0u);
}

TEST(VideoTelemetry, ReportsHowEvenlyPicturesWereShown) {
    VideoCadenceStats stats;
    char json[512];
    psx_video_telemetry_cadence_json(0, 0, json, sizeof json);
    EXPECT_STREQ(json, "\"valid\":true,\"measurement\":\"host_api_completion\",\"swaps\":0,\"span_ms\":0.0,"
                       "\"fps\":0.00,\"mean_us\":0,\"p50_us\":0,\"p95_us\":0,\"p99_us\":0,\"max_us\":0,"
                       "\"hitches\":0");

    for (u64 time : {0, 16667, 33334, 66668}) psx_video_telemetry_present_at(1, time);
    psx_video_telemetry_present_at(0, 70000); // a picture that wasn't shown
    psx_video_telemetry_cadence(0, 1, &stats);
    EXPECT_EQ(stats.swaps, 3u);
    EXPECT_EQ(stats.p50_us, 16667u);
    EXPECT_EQ(stats.max_us, 33334u);
    EXPECT_EQ(stats.hitches, 1u);
    EXPECT_NEAR(stats.fps, 45, 0.01);

    // The next picture starts a new measurement, of which only the last second counts.
    for (u64 i = 0; i <= 5000; i++) psx_video_telemetry_present_at(1, 100000 + i * 16667);
    psx_video_telemetry_cadence(1000, 0, &stats);
    EXPECT_EQ(stats.swaps, 59u);
    psx_video_telemetry_cadence(0, 0, &stats);
    EXPECT_EQ(stats.swaps, 4096u); // only this many pictures are kept
    EXPECT_EQ(stats.hitches, 0u);
}

TEST(PresentImages, KeepSmallCopiesOfTheLatestPictures) {
    const struct { int w, h, width; } sizes[] = {{640, 480, 160}, {4000, 100, 720}, {1, 1000, 1}, {0, 100, 0}, {100, 0, 0}};
    for (const auto& s : sizes) EXPECT_EQ(present_image_ring_thumb_w(s.w, s.h), s.width) << s.w << "x" << s.h;

    // The left half is white. The right half has red and blue lines, which become a single color in the small copy.
    std::vector<u32> picture(320 * 240, 0xFFFFFF);
    for (size_t i = 0; i < picture.size(); i++)
        if (i % 320 >= 160) picture[i] = i / 320 % 2 ? 0xFF0000 : 0x0000FF;
    present_image_ring_push_argb(1, picture.data(), 320, 240); // has no effect, because the ring isn't armed yet
    EXPECT_EQ(present_image_ring_span().count, 0);
    ASSERT_TRUE(present_image_ring_arm());
    for (u32 frame = 10; frame <= 10 + PRESENT_IMAGE_CAPACITY; frame++)
        present_image_ring_push_argb(frame, picture.data(), 320, 240);
    present_image_ring_set_frozen(true);
    present_image_ring_push_argb(9999, picture.data(), 320, 240);
    present_image_ring_set_frozen(false);

    const PresentImageSpan span = present_image_ring_span();
    EXPECT_EQ(span.count, PRESENT_IMAGE_CAPACITY);
    EXPECT_EQ(span.first_sequence, 2u);
    EXPECT_EQ(span.first_frame, 11u);
    EXPECT_EQ(span.last_frame, 610u);
    PresentImage image;
    EXPECT_FALSE(present_image_ring_get_sequence(1, image));
    ASSERT_TRUE(present_image_ring_get(11, image));
    EXPECT_EQ(image.sequence, 2u);
    ASSERT_EQ(image.width, 160);
    const auto pixel = [&](int x, int y) {
        const u8* p = &image.rgb[size_t(y * image.width + x) * 3];
        return std::vector<int>(p, p + 3);
    };
    EXPECT_EQ(pixel(0, 0), (std::vector{248, 252, 248}));
    EXPECT_EQ(pixel(159, 119), (std::vector{120, 0, 120}));

    std::vector<u8> rows(PRESENT_IMAGE_HEIGHT * 4, 0);
    rows[0] = 255; // the lowest row comes first
    present_image_ring_push(700, rows.data(), 1, true);
    ASSERT_TRUE(present_image_ring_get(700, image));
    EXPECT_EQ(image.rgb[(PRESENT_IMAGE_HEIGHT - 1) * 3], 248);
}

} // namespace
