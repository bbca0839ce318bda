// Tests the path of sound from the sound chip's output to the host's device.
#include "runtime/audio/audio.h"
#include "runtime/audio/rate_ring.h"
#include "runtime/audio/sdl_audio.h"
#include "runtime/core/events.h"
#include "runtime/diagnostics/audio_trace.h"
#include "runtime/frame/events.h"
#include "runtime/netplay/netplay.h"
#include "spu_rig.h"
#include <SDL3/SDL.h>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

using spu_rig::pass_frames;

// --- The ring between the two clocks ---

namespace {
struct RateRing {
    RabState state = {};

    explicit RateRing(double out_rate = 44100, double target_ms = 180) {
        RabConfig config;
        rab_config_defaults(&config);
        config.target_ms = target_ms;
        config.in_rate = 44100;
        config.out_rate = out_rate;
        EXPECT_EQ(rab_init(&state, &config), RAB_OK);
    }
    ~RateRing() { rab_free(&state); }

    // Pushes the next frames of a continuous tone of 1000 Hz.
    void push_tone(int frames) {
        static const std::vector<i16> ten_periods = [] {
            std::vector<i16> wave;
            for (int i = 0; i < 441; ++i)
                wave.insert(wave.end(), 2, static_cast<i16>(20000 * std::sin(2 * std::numbers::pi * i / 44.1)));
            return wave;
        }();
        for (; frames > 0; --frames, pushed = (pushed + 1) % 441) rab_push(&state, &ten_periods[2 * pushed], 1);
    }
    std::vector<i16> pull(int frames) {
        std::vector<i16> out(2 * frames);
        EXPECT_EQ(rab_pull(&state, out.data(), frames), frames);
        return out;
    }
    int pushed = 0;
};
} // namespace

TEST(RateRing, RefusesInvalidSettings) {
    struct Case {
        int expected;
        void (*change)(RabConfig&);
    };
    static constexpr Case CASES[] = {
        {RAB_OK, [](RabConfig& c) { c.taps = 30; }},      {RAB_CHANNELS, [](RabConfig& c) { c.channels = 3; }},
        {RAB_TAPS, [](RabConfig& c) { c.taps = 31; }},    {RAB_PHASES, [](RabConfig& c) { c.phases = 8; }},
        {RAB_RATE, [](RabConfig& c) { c.out_rate = 0; }},
    };
    for (const Case& c : CASES) {
        RabConfig config;
        rab_config_defaults(&config);
        c.change(config);
        RabState state = {};
        EXPECT_EQ(rab_init(&state, &config), c.expected);
        rab_free(&state);
    }
    EXPECT_EQ(rab_init(nullptr, nullptr), RAB_NULL);
}

TEST(RateRing, KeepsPitchAndLevelWhileTheClocksDriftApart) {
    for (const double out_rate : {44100.0, 48000.0, 32000.0}) {
        for (const double drift : {0.997, 1.0, 1.003}) {
            RateRing ring(out_rate);
            ring.push_tone(44100 * 180 / 1000 + 20);
            std::vector<double> left;
            double owed = 0;
            for (int block = 0; block < 40 * out_rate / 1024; ++block) {
                owed += 1024 * 44100 / out_rate * drift;
                ring.push_tone(static_cast<int>(owed));
                owed -= static_cast<int>(owed);
                const std::vector<i16> out = ring.pull(1024);
                if (block > 39 * out_rate / 1024)
                    for (int i = 0; i < 1024; ++i) left.push_back(out[2 * i]);
            }
            RabStats stats;
            rab_get_stats(&ring.state, &stats);
            EXPECT_EQ(stats.underruns, 0u) << out_rate << " " << drift;
            EXPECT_EQ(stats.overflows, 0u);
            EXPECT_NEAR(stats.correction, drift - 1, 0.0005);
            EXPECT_NEAR(stats.fill_ms, 180, 40);
            // The correction changes how much input each output frame consumes, and thereby the pitch.
            const double hertz = 1000 * 44100 / out_rate * (1 + stats.correction);
            EXPECT_NEAR(spu_rig::amplitude_at(left, hertz), 20000, 400);
        }
    }
}

TEST(RateRing, StartsOnceFilledAndFadesAtGaps) {
    RateRing ring;
    RabStats stats;
    ring.push_tone(1000);
    EXPECT_EQ(ring.pull(500), std::vector<i16>(1000, 0));
    rab_get_stats(&ring.state, &stats);
    EXPECT_EQ(stats.underruns, 0u);

    std::vector<i16> steady(2 * 9000, 20000);
    rab_push(&ring.state, steady.data(), 9000);
    const std::vector<i16> start = ring.pull(2000);
    EXPECT_LT(std::abs(start[0]), 300);
    const std::vector<i16> rest = ring.pull(9000); // more frames than the ring has
    for (size_t i = 2; i < rest.size(); ++i) ASSERT_LE(std::abs(rest[i] - rest[i - 2]), 20000 / 132 + 30) << i;
    EXPECT_EQ(rest.back(), 0);
    rab_get_stats(&ring.state, &stats);
    EXPECT_NEAR(static_cast<double>(stats.underruns), 1000 + 31, 2); // the filter also needs input on both sides of a frame

    rab_push(&ring.state, steady.data(), 2000);
    const std::vector<i16> again = ring.pull(1000);
    EXPECT_LT(again[0], 300);
    EXPECT_NEAR(again.back(), 20000, 2);

    ring.pull(2000);
    rab_refill(&ring.state);
    rab_push(&ring.state, steady.data(), 2000);
    EXPECT_EQ(ring.pull(1000), std::vector<i16>(2000, 0)) << "after a break it waits for its fill again";
    rab_push(&ring.state, steady.data(), 9000);
    EXPECT_NEAR(ring.pull(1000).back(), 20000, 2);
}

TEST(RateRing, CountsNoUnderrunsInAPause) {
    RateRing ring;
    RabStats before, after;
    ring.push_tone(9000);
    ring.pull(2000);
    rab_get_stats(&ring.state, &before);
    rab_pause(&ring.state);
    const std::vector<i16> rest = ring.pull(1000);
    EXPECT_GT(*std::max_element(rest.begin(), rest.end()), 19000);
    for (int second = 0; second < 2; second++) ring.pull(44100);
    rab_get_stats(&ring.state, &after);
    EXPECT_EQ(after.underruns, 0u);
    EXPECT_EQ(after.correction, before.correction);
    rab_refill(&ring.state);
    ring.push_tone(9000);
    ring.pull(10000);
    rab_get_stats(&ring.state, &after);
    EXPECT_GT(after.underruns, 900u) << "after it, shortages count again";
}

TEST(RateRing, DropsTheOldestWhenFull) {
    RateRing ring;
    std::vector<i16> old(2 * 5000, 0), fresh(2 * 30000, 12345);
    rab_push(&ring.state, old.data(), 5000);
    rab_push(&ring.state, fresh.data(), 30000);
    RabStats stats;
    rab_get_stats(&ring.state, &stats);
    EXPECT_NEAR(static_cast<double>(stats.overflows) + rab_fill_ms(&ring.state) * 44.1, 35000, 40);
    const std::vector<i16> out = ring.pull(1000);
    for (size_t i = 2 * 200; i < out.size(); ++i) ASSERT_EQ(out[i], 12345);
}

// Fast-forward produces four times as much sound as can be played. The backlog has to be gone soon afterward.
TEST(RateRing, CatchesUpAfterFastForwardWithoutClicks) {
    RateRing ring;
    ring.push_tone(9000);
    std::vector<i16> heard = ring.pull(735);
    for (int frame = 0; frame < 120; ++frame) {
        ring.push_tone(frame < 60 ? 4 * 735 : 735);
        const std::vector<i16> out = ring.pull(735);
        heard.insert(heard.end(), out.begin(), out.end());
    }
    // A 1000 Hz tone changes by at most 2850 from frame to frame, and the crossfade at a cut adds a few hundred.
    for (size_t i = 2; i < heard.size(); ++i) ASSERT_LE(std::abs(heard[i] - heard[i - 2]), 3500) << i;
    EXPECT_LE(*std::max_element(heard.begin(), heard.end()), 20100);
    EXPECT_LT(rab_fill_ms(&ring.state), 250);
}

TEST(RateRing, RemovesABacklogWithoutClicks) {
    RateRing ring(44100, 60);
    ring.push_tone(9000);
    std::vector<i16> heard;
    for (int frame = 0; frame < 40; ++frame) {
        ring.push_tone(735);
        const std::vector<i16> out = ring.pull(735);
        heard.insert(heard.end(), out.begin(), out.end());
    }
    EXPECT_LT(rab_fill_ms(&ring.state), 100);
    for (size_t i = 2; i < heard.size(); ++i) ASSERT_LE(std::abs(heard[i] - heard[i - 2]), 3500) << i;
}

// --- The pump, with a file as the device ---

namespace {
// The chip's output is replaced by a counter, so that each frame can be identified.
i16 s_next;
void count_frames(i16* frames, int count) {
    for (int i = 0; i < count; ++i, s_next = static_cast<i16>(s_next % 30000 + 1)) frames[2 * i] = frames[2 * i + 1] = s_next;
}

class AudioPump : public testing::Test {
protected:
    void SetUp() override {
        file = std::filesystem::temp_directory_path() / ("audio_test." + std::to_string(getpid()));
        // SDL 2 and SDL 3 read different variables.
        for (const char* name : {"SDL_AUDIODRIVER", "SDL_AUDIO_DRIVER"}) setenv(name, "disk", 1);
        for (const char* name : {"SDL_DISKAUDIOFILE", "SDL_AUDIO_DISK_OUTPUT_FILE"}) setenv(name, file.c_str(), 1);
        setenv("SDL_DISKAUDIODELAY", "1", 1); // the device takes 1 ms for 23 ms of sound
        setenv("SDL_AUDIO_DISK_TIMESCALE", "0.05", 1);
        setenv("PSXTOVEL_AUDIO_LEGACY", "1", 1); // every frame reaches the file unchanged
        spu_rig::power_on();
        s_next = 1;
        spu_set_pcm_overlay(count_frames);
        audio_start(true, 180);
        ASSERT_TRUE(psx_sdl_audio_is_open());
    }
    void TearDown() override {
        audio_stop();
        spu_set_pcm_overlay(nullptr);
        host_volume_set(100);
        std::filesystem::remove(file);
    }

    // Produces one guest frame of sound and pumps it.
    void frame(bool mute = false, bool hurry = false) {
        pass_frames(735);
        audio_frame(mute, hurry);
        while (psx_sdl_audio_queued_size() > 4 * 2048) usleep(500);
    }

    // Returns the left channel as it was played, without zeros.
    std::vector<i16> played() {
        while (psx_sdl_audio_queued_size() > 0) usleep(500);
        audio_stop();
        std::ifstream in(file, std::ios::binary);
        std::vector<char> bytes(std::istreambuf_iterator<char>(in), {});
        std::vector<i16> left;
        for (size_t i = 0; i + 4 <= bytes.size(); i += 4) {
            i16 sample;
            memcpy(&sample, &bytes[i], 2);
            if (sample) left.push_back(sample);
        }
        return left;
    }
    std::filesystem::path file;
};
} // namespace

static std::vector<i16> counted(int from, int to) {
    std::vector<i16> out;
    for (int i = from; i <= to; ++i) out.push_back(static_cast<i16>(i));
    return out;
}

TEST_F(AudioPump, SendsEveryFrameToTheDevice) {
    for (int i = 0; i < 20; ++i) frame();
    EXPECT_EQ(played(), counted(1, 20 * 735));
}

TEST_F(AudioPump, DropsSoundThatWouldBeLate) {
    pass_frames(5000);
    sdl_audio_pump(false);
    EXPECT_EQ(played(), counted(5000 - 2047, 5000));
}

TEST_F(AudioPump, DiscardsPendingSoundOnAResync) {
    frame();
    pass_frames(500);
    audio_resync();
    frame();
    frame();
    std::vector<i16> expected = counted(735 + 500 + 735 + 1, 735 + 500 + 2 * 735);
    const std::vector<i16> heard = played(); // the device may have taken the first frame before the resync
    ASSERT_GE(heard.size(), expected.size());
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), heard.end() - static_cast<ptrdiff_t>(expected.size())));
}

// The file only has the sound after the removal, because opening the new device truncates it.
TEST_F(AudioPump, ContinuesAfterItsDeviceIsRemoved) {
    for (int i = 0; i < 3; ++i) frame();
    audio_device_removed();
    for (int i = 0; i < 3; ++i) frame();
    EXPECT_EQ(played(), counted(4 * 735 + 1, 6 * 735));
}

// The device can't be opened while there is a folder in place of its file. SDL reports the device as added when its audio is
// initialized.
TEST_F(AudioPump, StartsOnceThereIsADevice) {
    audio_stop();
    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    audio_start(true, 180);
    frame();
    EXPECT_FALSE(psx_sdl_audio_is_open());
    std::filesystem::remove(file);
    drain_host_events();
    for (int i = 0; i < 3; ++i) frame();
    EXPECT_EQ(played(), counted(735 + 1, 4 * 735));
    EXPECT_FALSE(SDL_WasInit(SDL_INIT_AUDIO));
}

TEST_F(AudioPump, AppliesThePlayersVolume) {
    host_volume_set(50);
    frame();
    std::vector<i16> expected = {};
    for (int i = 2; i <= 735; ++i) expected.push_back(static_cast<i16>(i / 2));
    EXPECT_EQ(played(), expected);
    host_volume_set(101);
    EXPECT_EQ(host_volume_get(), 100);
}

TEST_F(AudioPump, MutesSkippedMoviesAndFadesBackIn) {
    spu_set_pcm_overlay([](i16* frames, int count) { std::fill_n(frames, 2 * count, i16{20000}); });
    host_volume_set(50);
    frame();
    for (int i = 0; i < 5; ++i) frame(true);
    for (int i = 0; i < 8; ++i) frame(); // the sound stays muted during these frames
    for (int i = 0; i < 4; ++i) frame();
    const std::vector<i16> heard = played();
    // One frame at the player's volume, one that fades out, and four after the silence, which fade in for 40 ms. Zeros at the
    // ends of the fades don't count.
    EXPECT_NEAR(static_cast<double>(heard.size()), 735 * 6, 3);
    EXPECT_EQ(heard[700], 10000);
    EXPECT_NEAR(heard[735 + 367], 5000, 30);
    EXPECT_NEAR(heard[2 * 735 + 882], 5000, 30);
    EXPECT_EQ(heard[2 * 735 + 1770], 10000);
}

TEST_F(AudioPump, PlaysFramesOnlyOnce) {
    static int s_runs_again;
    g_netplay_active = 1;
    g_netplay_layer.is_resimulating = [] { return s_runs_again; };
    frame();
    s_runs_again = 1;
    pass_frames(735);
    sdl_audio_pump(false);
    s_runs_again = 0;
    frame();
    g_netplay_active = 0;
    g_netplay_layer = {};
    std::vector<i16> expected = counted(1, 735);
    std::ranges::copy(counted(2 * 735 + 1, 3 * 735), std::back_inserter(expected));
    EXPECT_EQ(played(), expected);
}

TEST_F(AudioPump, DiscardsTheSoundOfFastLoadsIfEnabled) {
    frame(false, true);
    const u64 before = g_turbo_audio_sink_frames;
    g_turbo_audio_sink_enabled = 1;
    for (int i = 0; i < 10; ++i) frame(false, true);
    EXPECT_EQ(g_turbo_audio_sink_frames - before, 7350u);
    EXPECT_EQ(g_turbo_audio_sink_active, 1);
    g_turbo_audio_sink_enabled = 0;
    frame(false, true);
    EXPECT_EQ(g_turbo_audio_sink_active, 0);
    EXPECT_NEAR(static_cast<double>(played().size()), 2 * 735, 2);
}

TEST(AudioWithoutDevice, DrainsTheSoundChip) {
    spu_rig::power_on();
    audio_start(false, 180);
    pass_frames(5000);
    audio_frame(false, false);
    EXPECT_EQ(spu_output_available(), 0);
    double fill, target, correction;
    u64 underruns, overflows;
    i32 legacy, rate;
    EXPECT_EQ(psx_audio_out_stats(&fill, &target, &underruns, &overflows, &correction, &legacy, &rate), 0);
    EXPECT_EQ(fill + target + correction + static_cast<double>(underruns + overflows), 0);
    EXPECT_EQ(rate, 44100);
    audio_stop();
}

// --- Trace ---

TEST(AudioTrace, CountsSamplesAndRecordsEvents) {
    audio_trace_init();
    const i16 frames[8] = {0, 0, 1, 0, 0, -257, -32768, 5};
    audio_trace_pcm(AUDIO_TAP_SPARE, frames, 4);
    audio_trace_event(AUDIO_EVENT_PUMP, 0, 500);
    audio_trace_arm(true);
    audio_trace_pcm(AUDIO_TAP_SPARE, frames, 4);
    audio_trace_pcm(AUDIO_TAPS, frames, 4);
    audio_trace_event(AUDIO_EVENT_PUMP, 0, 100);
    audio_trace_event(AUDIO_EVENT_UNDERRUN, 3, 1);
    AudioTraceStats stats;
    audio_trace_get_stats(&stats);
    EXPECT_EQ(stats.samples[AUDIO_TAP_SPARE], 8u);
    EXPECT_EQ(stats.nonzero_frames[AUDIO_TAP_SPARE], 3u);
    EXPECT_EQ(stats.loud_frames[AUDIO_TAP_SPARE], 2u);
    EXPECT_EQ(stats.peak[AUDIO_TAP_SPARE], 32768);
    EXPECT_EQ(stats.pump_calls, 2u);
    EXPECT_EQ(stats.queue_low_water, 100);
    EXPECT_EQ(stats.queue_high_water, 500);
    AudioTraceEvent events[3];
    ASSERT_EQ(audio_trace_events_get(events, 3), 2u) << "recorded only while armed, as levels are";
    EXPECT_EQ(events[1].type, AUDIO_EVENT_UNDERRUN);
    EXPECT_EQ(events[1].frame, i32(interrupts_vblank_count()));
    audio_trace_arm(false);
}
