// Tests the mix as a whole: its clock, CD audio, reverb and capture, and the sound that reaches the host.
#include "common/crc32.h"
#include "runtime/devices/spu/spu_debug.h"
#include "runtime/devices/spu/spu_private_voices.h"
#include "runtime/include/console.h"
#include "spu_rig.h"
#include <gtest/gtest.h>
#include <random>

using namespace spu_rig;

static SpuDebugInfo info() {
    SpuDebugInfo out;
    spu_debug_info(&out);
    return out;
}

TEST(SpuMix, AGuestSecondHas44100Frames) {
    power_on();
    psx_cycle_count += SPU_CYCLES_PER_FRAME - 1;
    EXPECT_EQ(info().rendered_frames, 0u);
    psx_cycle_count += 1;
    EXPECT_EQ(info().rendered_frames, 1u);
    for (u32 left = CYCLES_PER_SECOND; left > 0;) { // the mix catches up at odd times
        const u32 part = std::min(left, 99991u);
        psx_cycle_count += part;
        left -= part;
        spu_catch_up();
    }
    EXPECT_EQ(info().rendered_frames, 44101u);

    // The clock goes back, as if the host had looked ahead of the devices. Nothing may be mixed twice.
    psx_cycle_count -= 5000;
    EXPECT_EQ(info().rendered_frames, 44101u);
    psx_cycle_count += 5000 + SPU_CYCLES_PER_FRAME;
    EXPECT_EQ(info().rendered_frames, 44102u);
}

TEST(SpuMix, PlaysCdAudioUnchanged) {
    power_on(ENABLED | 1);
    spu_write(CD_LEFT, 0x7FFF);
    spu_write(CD_RIGHT, 0x7FFF);
    std::mt19937 random(1);
    std::vector<i16> track(2 * 20000);
    for (i16& sample : track) sample = static_cast<i16>(random());
    spu_cd_audio_push(track.data(), 20000);
    const std::vector<i16> heard = hear(20000);
    int worst = 0;
    for (size_t i = 0; i < track.size(); ++i) worst = std::max(worst, std::abs(track[i] - heard[i]));
    EXPECT_LE(worst, 3);
    EXPECT_EQ(info().cd_underflowed, 0u);
    hear(10);
    EXPECT_EQ(info().cd_underflowed, 10u);
}

TEST(SpuMix, PlaysCdAudioUntilTheDriveStops) {
    power_on(ENABLED | 1);
    spu_write(CD_LEFT, 0x7FFF);
    const std::vector<i16> track(2 * 1000, 10000);
    spu_cd_audio_push(track.data(), 1000);
    pass_frames(300); // nothing reads the chip meanwhile
    spu_cd_audio_reset();
    pass_frames(300);
    spu_catch_up();
    i16 heard[2 * 600];
    ASSERT_EQ(spu_output_pop(heard, 600), 600);
    EXPECT_GT(heard[2 * 299], 4000);
    EXPECT_EQ(heard[2 * 300], 0);
}

TEST(SpuMix, MutedCdAudioIsConsumedAndCaptured) {
    power_on();
    const i16 frames[4] = {100, -200, 300, -400};
    spu_cd_audio_push(frames, 2);
    EXPECT_EQ(hear(2), std::vector<i16>(4, 0));
    EXPECT_EQ(info().cd_frames_waiting, 0u);
    i16 captured[2];
    spu_ram_peek(0, captured, 4);
    EXPECT_EQ(captured[0], 100);
    EXPECT_EQ(captured[1], 300);
    spu_ram_peek(0x400, captured, 4);
    EXPECT_EQ(captured[0], -200);
    EXPECT_EQ(captured[1], -400);

    spu_write(CONTROL, 0); // while the chip is off, CD audio isn't used up
    spu_cd_audio_push(frames, 2);
    EXPECT_EQ(hear(100), std::vector<i16>(200, 0));
    EXPECT_EQ(info().cd_frames_waiting, 2u);
}

TEST(SpuMix, FullBuffersDropTheirOldestFrames) {
    power_on(ENABLED | 1);
    std::vector<i16> track(2 * 400000);
    for (int i = 0; i < 400000; ++i) track[2 * i] = track[2 * i + 1] = static_cast<i16>(i / 16);
    spu_cd_audio_push(track.data(), 400000);
    EXPECT_EQ(info().cd_frames_waiting, 352800u);
    EXPECT_EQ(info().cd_overflowed, 47200u);

    spu_write(CD_LEFT, 0x7FFF);
    spu_output_flush();
    pass_frames(16384 + 16);
    spu_catch_up();
    EXPECT_EQ(spu_output_available(), 16384);
    EXPECT_EQ(spu_output_overflow_drops(), 16u);
    i16 first[2];
    ASSERT_EQ(spu_output_pop(first, 1), 1);
    EXPECT_NEAR(first[0], (47200 + 16) / 16, 2);
    EXPECT_EQ(spu_output_drop(16000), 383);
    EXPECT_EQ(spu_output_pop(track.data(), 1000), 383);
}

TEST(SpuMix, TheHostCanReplaceOrBlockTheSound) {
    power_on();
    spu_set_pcm_overlay([](i16* frames, int count) { std::fill_n(frames, 2 * count, i16{77}); });
    EXPECT_EQ(hear(3000), std::vector<i16>(6000, 77));
    spu_set_pcm_overlay(nullptr);
    spu_set_output_gate([] { return 1; });
    pass_frames(10);
    spu_catch_up();
    EXPECT_EQ(spu_output_available(), 0);
    spu_set_output_gate(nullptr);
    pass_frames(10);
    spu_catch_up();
    EXPECT_EQ(spu_output_available(), 10);
}

// --- Reverb ---

static constexpr u32 REVERB_CONFIG = 0x1F801DC0;
enum : u32 {
    COMB_1_FACTOR = 3,
    SAME_LEFT = 10,
    SAME_RIGHT = 11,
    COMB_1_LEFT = 12,
    COMB_1_RIGHT = 13,
    IN_LEFT = 30,
    IN_RIGHT = 31
};
static void configure(u32 index, u16 value) { spu_write(REVERB_CONFIG + 2 * index, value); }

// Configures a plain echo: one reflection, which one comb filter plays back later.
static void set_up_echo(u32 frames_later) {
    spu_write(REVERB_START, 0xF000);
    configure(2, 0x7FFF); // the reflection takes the input at full volume
    configure(IN_LEFT, 0x7FFF);
    configure(IN_RIGHT, 0x7FFF);
    configure(SAME_LEFT,
              static_cast<u16>(frames_later / 8)); // in units of 8 bytes, which take 8 frames to pass
    configure(SAME_RIGHT, static_cast<u16>(0x800 + frames_later / 8));
    configure(COMB_1_LEFT, 0);
    configure(COMB_1_RIGHT, 0x800);
    configure(COMB_1_FACTOR, 0x7FFF);
    for (const u32 unused : {18, 19, 26, 27, 28, 29}) configure(unused, 0x400 + unused * 0x10);
    spu_write(REVERB_LEFT, 0x7FFF);
    spu_write(REVERB_RIGHT, 0x7FFF);
}

TEST(SpuMix, TheReverbIsHeardAfterItsDelay) {
    power_on(ENABLED | 1 | 4 | 0x80);
    spu_write(CD_LEFT, 0x7FFF);
    spu_write(CD_RIGHT, 0x7FFF);
    set_up_echo(8000);
    std::vector<i16> click(2 * 64, 0);
    for (int i = 0; i < 64; ++i) click[2 * i] = 16000; // only the left side clicks
    spu_cd_audio_push(click.data(), 64);
    const std::vector<i16> heard = hear(9000);
    int first = -1, last = -1, right = 0;
    for (int i = 100; i < 9000; ++i) {
        if (heard[2 * i] > 8000) last = i, first = first < 0 ? i : first;
        right = std::max(right, std::abs(heard[2 * i + 1]));
    }
    EXPECT_NEAR(first, 8000, 4);
    EXPECT_NEAR(last - first, 63, 3);
    EXPECT_LE(right, 1);
}

TEST(SpuMix, AReverbThatIsOffIsHeardButWritesNothing) {
    power_on(ENABLED | 1 | 4);
    set_up_echo(8000);
    std::vector<u8> area(0x8000);
    for (size_t i = 0; i < area.size(); i += 2) area[i + 1] = 0x20;
    upload(0x78000, area);
    const u32 before = crc32_compute(spu_get_ram_ptr() + 0x78000, 0x8000);
    const std::vector<i16> heard = hear(1000);
    EXPECT_GT(heard[2 * 500], 0x1F00);
    EXPECT_EQ(crc32_compute(spu_get_ram_ptr() + 0x78000, 0x8000), before);
}

// --- The same guest, the same sound ---

namespace {
struct Play {
    std::vector<i16> heard;
    u32 memory;
    std::vector<u16> registers;
    bool operator==(const Play&) const = default;
};
} // namespace

// Plays everything at once while registers change at random. Looks at the chip every `pace` frames.
static Play play_everything(u32 seed, int pace) {
    std::mt19937 random(seed);
    const auto any = [&](u32 limit) { return static_cast<u16>(random() % limit); };
    const u16 interrupts = any(2) * 0x40; // with interrupts, silent voices keep reading
    power_on(static_cast<u16>(ENABLED | 0x85 | interrupts | any(0x40) << 8));
    std::vector<u8> data(0x8000);
    for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<u8>(random());
    for (size_t i = 0; i < data.size(); i += 16) { // random music, with loops, ends, and sane ranges
        data[i] = static_cast<u8>(any(5) << 4 | (4 + any(9)));
        data[i + 1] = static_cast<u8>(any(6) ? any(2) * 4 : any(8));
    }
    upload(0x1000, data);
    spu_register_sample_bank(7, data.data(), 0x4000);
    for (u32 i = 0; i < 32; ++i) configure(i, i < 10 || i >= 30 ? any(0x10000) : any(0x1000));
    spu_write(REVERB_START, static_cast<u16>(0xF000 + any(0xF00)));
    for (const u32 reg :
         {REVERB_LEFT, REVERB_RIGHT, CD_LEFT, CD_RIGHT, REVERB_VOICES, REVERB_VOICES + 2, NOISE, PITCH_MODULATION})
        spu_write(reg, any(0x10000));
    std::vector<i16> track(2 * 3000);
    for (i16& sample : track) sample = static_cast<i16>(random());
    spu_cd_audio_push(track.data(), 3000);

    Play play = {};
    for (int step = 0; step < 40; ++step) {
        const int number = any(24);
        for (const u32 reg : {VOLUME_LEFT, VOLUME_RIGHT, ADSR_LOW, ADSR_HIGH}) spu_write(voice(number, reg), any(0x10000));
        spu_write(voice(number, PITCH), any(any(4) ? 0x4000 : 0x10000));
        // Some voices play what the mix itself writes: the capture buffers and the reverb's work area.
        static constexpr u32 STARTS[] = {0x1000, 0x1000, 0x4000, 0xF00, 0x77F00, 0x7FF80, 0};
        for (const u32 reg : {START, REPEAT})
            spu_write(voice(number, reg), static_cast<u16>((STARTS[any(7)] + any(0x40) * 16) / 8));
        if (any(4) == 0) spu_bind_next_voice_bank(number, 7);
        key(KEY_ON, 1u << number);
        key(KEY_OFF, 1u << any(24));
        const SpuPrivateRegs own = {any(0x10000), any(0x10000), any(0x4000), any(0x800),
                                    any(0x10000), any(0x10000), 0,           any(0x800)};
        if (any(4) == 0) spu_private_voice_play(any(24), 7, &own, any(4));
        for (int left = 300; left > 0; left -= pace) {
            pass_frames(std::min(left, pace));
            spu_catch_up();
        }
        std::vector<i16> part(2 * 300);
        EXPECT_EQ(spu_output_pop(part.data(), 300), 300);
        play.heard.insert(play.heard.end(), part.begin(), part.end());
    }
    play.memory = crc32_compute(spu_get_ram_ptr(), spu_get_ram_bytes());
    for (u32 offset = 0; offset < 0x260; offset += 2) play.registers.push_back(spu_read(0x1F801C00 + offset));
    return play;
}

TEST(SpuMix, SoundsTheSameHoweverOftenItIsUpdated) {
    for (u32 seed = 1; seed <= 12; ++seed) {
        const Play one_by_one = play_everything(seed, 1);
        EXPECT_GT(*std::max_element(one_by_one.heard.begin(), one_by_one.heard.end()), 100);
        for (const int pace : {7, 64, 300}) EXPECT_TRUE(play_everything(seed, pace) == one_by_one) << seed << " by " << pace;
    }
}
