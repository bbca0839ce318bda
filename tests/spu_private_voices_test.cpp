// Tests the host's own sounds, which play together with the game's.
#include "runtime/devices/spu/spu_debug.h"
#include "runtime/devices/spu/spu_private_voices.h"
#include "spu_rig.h"
#include <gtest/gtest.h>

using namespace spu_rig;

static constexpr SpuPrivateRegs REGS = {.volume_left = 0x3FFF,
                                        .volume_right = 0,
                                        .pitch = 0x1000,
                                        .start = 0,
                                        .adsr_low = STEADY_LOW,
                                        .adsr_high = 0,
                                        .envelope = 0,
                                        .repeat = 0};

static double heard_at(double hertz, int side = 0) {
    const std::vector<i16> frames = hear(4410);
    std::vector<double> signal;
    for (size_t i = side; i < frames.size(); i += 2) signal.push_back(frames[i]);
    return amplitude_at(signal, hertz);
}

TEST(SpuPrivateVoices, BanksCantBeReplaced) {
    power_on();
    const std::vector<u8> data = tone(280, 4, 10000), other(data.size(), 0);
    const u32 size = static_cast<u32>(data.size());
    EXPECT_EQ(spu_register_sample_bank(5, data.data(), size), 1);
    EXPECT_EQ(spu_register_sample_bank(5, data.data(), size), 1);
    EXPECT_EQ(spu_register_sample_bank(5, other.data(), size), 0);
    EXPECT_EQ(spu_register_sample_bank(5, data.data(), size - 16), 0);
    EXPECT_EQ(spu_register_sample_bank(6, data.data(), 24), 0);
    EXPECT_EQ(spu_register_sample_bank(6, data.data(), 0), 0);
    EXPECT_EQ(spu_register_sample_bank(6, nullptr, 16), 0);
    EXPECT_EQ(spu_register_sample_bank(0, data.data(), size), 0);
    EXPECT_EQ(spu_register_sample_bank(32, data.data(), size), 0);
    EXPECT_EQ(spu_bind_next_voice_bank(24, 5), 0);
    EXPECT_EQ(spu_bind_next_voice_bank(3, 6), 0) << "nothing in it";
    EXPECT_EQ(spu_private_voice_play(0, 6, &REGS, 0), 0);
    EXPECT_EQ(spu_private_voice_play(24, 5, &REGS, 0), 0);
    EXPECT_EQ(spu_private_voice_play(0, 5, nullptr, 0), 0);
    EXPECT_EQ(spu_private_voice_play(0, 5, &REGS, 4), 0);
    EXPECT_EQ(spu_private_voice_active(), 0u);
}

TEST(SpuPrivateVoices, PlayAlongsideTheGame) {
    power_on();
    upload(0x1000, tone(280, 4, 6000));
    set_up_voice(0, 0x1000);
    key(KEY_ON, 1);
    const std::vector<u8> data = tone(280, 10, 6000);
    ASSERT_EQ(spu_register_sample_bank(31, data.data(), static_cast<u32>(data.size())), 1);
    ASSERT_EQ(spu_private_voice_play(23, 31, &REGS, 0), 1);
    EXPECT_EQ(spu_private_voice_active(), 1u << 23);
    EXPECT_NEAR(heard_at(630), 6000, 150);
    EXPECT_NEAR(heard_at(1575), 6000, 400);
    EXPECT_LT(heard_at(1575, 1), 50);
    ASSERT_EQ(spu_private_voice_volume(23, 0x1FFF, 0x3FFF), 1);
    EXPECT_NEAR(heard_at(1575), 3000, 200);
    EXPECT_NEAR(heard_at(1575, 1), 6000, 400);
    EXPECT_EQ(spu_read(END_FLAGS), 1) << "the game's voice only";

    SpuPrivateRegs slow = REGS;
    slow.adsr_high = 10; // fades within 2,048 frames
    ASSERT_EQ(spu_private_voice_play(23, 31, &slow, 0), 1);
    hear(100);
    spu_private_voice_stop(~0u);
    EXPECT_EQ(spu_private_voice_active(), 1u << 23);
    hear(2100);
    EXPECT_EQ(spu_private_voice_active(), 0u);
    EXPECT_NEAR(heard_at(630), 6000, 150);
}

TEST(SpuPrivateVoices, ASoundEndsWithItsBank) {
    power_on();
    const std::vector<u8> data = tone(280, 10, 6000, PLAYS_ON);
    spu_register_sample_bank(1, data.data(), static_cast<u32>(data.size()));
    spu_private_voice_play(0, 1, &REGS, 0);
    hear(280 + 28);
    EXPECT_EQ(spu_private_voice_active(), 1u);
    hear(1);
    EXPECT_EQ(spu_private_voice_active(), 0u);
}

TEST(SpuPrivateVoices, ABankReplacesOneNoteOfTheGame) {
    power_on();
    upload(0x1000, tone(280, 4, 6000));
    std::vector<u8> data(0x1000, 0);
    const std::vector<u8> sound = tone(280, 10, 6000);
    data.insert(data.end(), sound.begin(), sound.end());
    ASSERT_EQ(spu_register_sample_bank(3, data.data(), static_cast<u32>(data.size())), 1);
    set_up_voice(7, 0x1000);
    ASSERT_EQ(spu_bind_next_voice_bank(7, 3), 1);
    key(KEY_ON, 1 << 7);
    EXPECT_GT(heard_at(1575), 5000);
    key(KEY_ON, 1 << 7);
    EXPECT_LT(heard_at(1575), 200);
    EXPECT_GT(heard_at(630), 5000);
}

TEST(SpuPrivateVoices, EventsRecordWhatWasPlayed) {
    spu_event_arm(true);
    power_on();
    upload(0x1000, tone(28, 1, 6000, ENDS));
    set_up_voice(2, 0x1000, 0x800);
    key(KEY_ON, 1 << 2);
    hear(100);
    SpuEvent events[4];
    ASSERT_EQ(spu_event_get(events, 4), 2u);
    EXPECT_EQ(events[0].kind, SPU_KEY_ON);
    EXPECT_EQ(events[0].pitch, 0x800);
    EXPECT_EQ(events[1].kind, SPU_SAMPLE_END);
    EXPECT_EQ(events[1].voice, 2);
    EXPECT_EQ(events[1].sequence, 1u);
    spu_event_arm(false);
    key(KEY_ON, 1 << 2);
    EXPECT_EQ(spu_event_total(), 2u);
}
