// Tests the notes of a voice: pitch, decoding, envelopes, volume sweeps, noise, and the flags of a sample's blocks.
#include "runtime/devices/spu/gauss_table.h"
#include "runtime/devices/spu/spu_debug.h"
#include "spu_rig.h"
#include <gtest/gtest.h>

using namespace spu_rig;

static constexpr u32 SAMPLE = 0x1000;

static u16 level_of(int number) { return spu_read(voice(number, LEVEL)); }

// Returns the number of frames until the condition holds, or -1 if it doesn't within a guest minute.
template <typename Condition> static int frames_until(Condition holds) {
    for (int frames = 0; frames < 60 * 44100; ++frames) {
        if (holds()) return frames;
        pass_frames(1);
    }
    return -1;
}

TEST(SpuVoice, InterpolatesLikeTheChip) {
    double raw[512];
    for (int n = 0; n < 512; ++n) {
        const double k = n + 0.5, turn = std::numbers::pi * k;
        raw[511 - n] = std::sin(2.048 * turn / 1024) / k *
                       (1 + 0.5 * (std::cos(2 * turn / 1023) - 1) + 0.08 * (std::cos(4 * turn / 1023) - 1));
    }
    const auto four = [&](int i) { return std::array{i, i + 256, 511 - i, 255 - i}; };
    const auto sum = [&](int i) { return raw[i] + raw[i + 256] + raw[511 - i] + raw[255 - i]; };
    double mean = 0;
    for (int i = 0; i < 128; ++i) mean += sum(i) / 128;
    const double gain = 32640 / mean;
    for (int i = 0; i < 128; ++i)
        for (const int j : four(i))
            EXPECT_EQ(SPU_GAUSS_TABLE[j], std::floor(gain * raw[j] + (32640 - gain * sum(i)) / 4 + 0.5)) << j;
}

TEST(SpuVoice, ALoopedSampleHasTheRightPitch) {
    for (const u16 pitch : {0x0400, 0x0800, 0x1000, 0x1800, 0x2345, 0x3FFF}) {
        power_on();
        upload(SAMPLE, tone(280, 4, 12000));
        set_up_voice(5, SAMPLE, pitch);
        key(KEY_ON, 1 << 5);
        hear(1000);
        const std::vector<double> heard = left_of(hear(44100));
        const double hertz = 44100.0 * 4 / 280 * pitch / 0x1000;
        const double amplitude = amplitude_at(heard, hertz);
        EXPECT_NEAR(amplitude, 12000, 150) << pitch;

        // Only the tone is heard, even at the borders of blocks. Everything else stays 33 dB below it.
        double power = 0;
        for (const double sample : heard) power += sample * sample / heard.size();
        EXPECT_LT(power - amplitude * amplitude / 2, amplitude * amplitude / 2 / 2000) << pitch;
    }
}

TEST(SpuVoice, EnvelopesFollowTheirRates) {
    struct Case {
        const char* name;
        u16 low, high;
        u16 from, to;
        int frames;
    };
    // After key-on, the envelope rises to full level, decays to the sustain level, and fades to silence. The steps and waits
    // follow from the rates. Rate 40, for example, steps by 7 * 2 per frame.
    static constexpr Case CASES[] = {
        {"fastest attack", 0x000F, 0, 0, 0x7FFF, 3},
        {"linear attack, rate 40", 0x280F, 0, 0, 0x7FFF, 2341},
        {"linear attack, rate 50, a step in 2 frames", 0x320F, 0, 0, 0x7FFF, 13108},
        {"exponential attack, rate 40, half as steep at the top", 0xA80F, 0, 0, 0x7FFF, 4096},
        {"sustain falls linearly, rate 40", 0x00FF, 0x4A00, 0x7FFF, 0, 2048},
        {"sustain stands still at the slowest rate", 0x00FF, 0x5FC0, 0x7FFF, 0, -1},
    };
    for (const Case& c : CASES) {
        power_on();
        upload(SAMPLE, tone(28, 1, 12000));
        set_up_voice(0, SAMPLE);
        spu_write(voice(0, ADSR_LOW), c.low);
        spu_write(voice(0, ADSR_HIGH), c.high);
        key(KEY_ON, 1);
        if (c.from) frames_until([&] { return level_of(0) == c.from; });
        const int frames = frames_until([&] { return level_of(0) == c.to; });
        if (c.frames < 0)
            EXPECT_EQ(frames, -1) << c.name;
        else
            EXPECT_NEAR(frames, c.frames, 2 + c.frames / 200) << c.name;
    }
}

TEST(SpuVoice, ANoteDecaysToItsSustainLevelAndFadesWhenReleased) {
    power_on();
    upload(SAMPLE, tone(28, 1, 12000));
    set_up_voice(23, SAMPLE);
    spu_write(voice(23, ADSR_LOW), 0x0087);  // decay rate 8 * 4, to level 8 * 0x800
    spu_write(voice(23, ADSR_HIGH), 0x1FCA); // the sustain level stays constant; linear release at rate 10 * 4
    key(KEY_ON, 1 << 23);
    SpuVoiceState state;
    frames_until([&] { return spu_get_voice_state(23, &state), state.phase == 2; });
    EXPECT_NEAR(level_of(23), 8 * 0x800, 0x100);
    pass_frames(44100);
    EXPECT_NEAR(level_of(23), 8 * 0x800, 0x100);
    key(KEY_OFF, 1 << 23);
    EXPECT_NEAR(frames_until([&] { return spu_get_voice_state(23, &state), !state.active; }), 8 * 0x800 / 16, 20);
    EXPECT_EQ(hear(100), std::vector<i16>(200, 0));
}

TEST(SpuVoice, BlockFlagsEndOrRepeatASample) {
    const auto end_flag = [] { return spu_read(END_FLAGS) & 1; };
    SpuVoiceState state;

    power_on();
    upload(SAMPLE, tone(56, 2, 12000, ENDS));
    set_up_voice(0, SAMPLE);
    spu_write(voice(0, REPEAT), 0x7000);
    key(KEY_ON, 1);
    pass_frames(1);
    EXPECT_EQ(spu_read(voice(0, REPEAT)), SAMPLE / 8) << "a block marked as loop start becomes the repeat address";
    pass_frames(27);
    EXPECT_FALSE(end_flag());
    pass_frames(1);
    EXPECT_TRUE(end_flag()) << "set as soon as the last block is decoded";
    spu_get_voice_state(0, &state);
    EXPECT_TRUE(state.active);
    pass_frames(28);
    EXPECT_EQ(level_of(0), 0);
    spu_get_voice_state(0, &state);
    EXPECT_FALSE(state.active);

    upload(SAMPLE, tone(56, 2, 12000, LOOPS));
    key(KEY_ON, 1);
    EXPECT_FALSE(end_flag()) << "a key-on clears it";
    pass_frames(44100);
    EXPECT_TRUE(end_flag());
    spu_get_voice_state(0, &state);
    EXPECT_TRUE(state.active);
    EXPECT_GT(amplitude_at(left_of(hear(4410)), 44100.0 / 28), 10000);
}

TEST(SpuVoice, VolumesCanSweep) {
    power_on();
    const u32 left = voice(2, VOLUME_LEFT), now = 0x1F801E00 + 4 * 2;
    spu_write(left, 0x2000);
    EXPECT_EQ(spu_read(left), 0x2000);
    EXPECT_EQ(spu_read(now), 0x4000);
    spu_write(left, 0x8000 | 0x2000 | 0x7F);
    EXPECT_EQ(spu_read(left), 0x4000) << "a sweep starts from the volume that was";
    pass_frames(44100);
    EXPECT_EQ(spu_read(left), 0x4000) << "the slowest rate stands still";
    spu_write(left, 0x8000 | 0x2000 | 40); // falls by 8 * 2 a frame, though the voice is silent
    pass_frames(100);
    EXPECT_EQ(spu_read(left), 0x4000 - 1600);
    spu_write(left, 0x8000 | 40); // rises by 7 * 2
    pass_frames(10);
    EXPECT_EQ(spu_read(left), 0x4000 - 1600 + 140);
    spu_write(left, 0x8000 | 0x1000 | 40); // rises to the maximum, with the sign inverted
    pass_frames(44100);
    EXPECT_EQ(static_cast<i16>(spu_read(left)), -0x7FFF);
}

TEST(SpuVoice, NoiseReplacesTheSampleAndFollowsItsShift) {
    // The number of times per second that the noise changes its sign, for three values of the shift. Each step up doubles it.
    int changes[3] = {};
    for (int i = 0; i < 3; ++i) {
        power_on(static_cast<u16>(ENABLED | (8 + i) << 10));
        upload(SAMPLE, tone(56, 2, 0, ENDS)); // the noise continues after the sample has ended
        set_up_voice(0, SAMPLE);
        spu_write(NOISE, 1);
        key(KEY_ON, 1);
        hear(10000);
        const std::vector<double> heard = left_of(hear(44100));
        for (size_t j = 1; j < heard.size(); ++j) changes[i] += (heard[j] < 0) != (heard[j - 1] < 0);
        EXPECT_GT(*std::max_element(heard.begin(), heard.end()), 30000);
    }
    // There is a new bit every (0x20000 >> shift) / 4 frames. Every other bit changes the sign.
    EXPECT_NEAR(changes[0], 44100 / 128 / 2, 20);
    EXPECT_NEAR(changes[1], 44100 / 64 / 2, 30);
    EXPECT_NEAR(changes[2], 44100 / 32 / 2, 50);
}
