// Tests the finer sound (the shadow), which is only heard while it is proven to sound like the console's.
#include "runtime/devices/spu/shadow_verifier.h"
#include "runtime/devices/spu/spu_shadow.h"
#include "spu_rig.h"
#include <gtest/gtest.h>
#include <numeric>

using namespace spu_rig;

static SpuShadowInfo info() {
    SpuShadowInfo out;
    spu_shadow_get_info(&out);
    return out;
}

// Plays a melody of about three notes per second, whose loudness changes.
static std::vector<i16> play_melody(int notes) {
    std::vector<i16> heard;
    for (int i = 0; i < notes; ++i) {
        set_up_voice(0, 0x1000, static_cast<u16>(0x300 + i * 7 % 12 * 0x40), static_cast<u16>(0x1000 + i * 5 % 7 * 0x600));
        spu_write(voice(0, ADSR_HIGH), 0x4D00); // fades while it sounds
        key(KEY_ON, 1);
        const std::vector<i16> part = hear(14000);
        heard.insert(heard.end(), part.begin(), part.end());
    }
    return heard;
}

class SpuShadow : public testing::Test {
protected:
    void SetUp() override {
        unsetenv("PSX_AUDIO_SHADOW");
        spu_shadow_set_enabled(true);
        start();
    }
    void TearDown() override { spu_shadow_set_enabled(false); }
    static void start() {
        power_on(ENABLED | 1);
        upload(0x1000, tone(280, 4, 12000));
    }
};

TEST_F(SpuShadow, ReplacesTheSoundOnceItIsVerified) {
    const std::vector<i16> shadow = play_melody(30);
    EXPECT_TRUE(info().proven);
    EXPECT_GT(info().correlation, 0.95f);
    EXPECT_NEAR(info().level_ratio, 1.0f, 0.05f);
    spu_shadow_set_enabled(false);
    start();
    const std::vector<i16> canonical = play_melody(30);
    const size_t window = 2 * 60000; // it takes 65,536 frames to prove anything
    EXPECT_TRUE(std::equal(canonical.begin(), canonical.begin() + window, shadow.begin()));
    double difference = 0, power = 0;
    for (size_t i = canonical.size() / 2; i < canonical.size(); ++i) {
        difference += std::pow(canonical[i] - shadow[i], 2);
        power += std::pow(canonical[i], 2);
    }
    EXPECT_GT(difference, 0);
    EXPECT_LT(difference, power / 1000) << "it sounds the same";
}

TEST_F(SpuShadow, DoesntChangeCdAudio) {
    play_melody(10);
    ASSERT_TRUE(info().proven);
    spu_write(CD_LEFT, 0x4000);
    std::vector<i16> track(2 * 30000);
    std::iota(track.begin(), track.end(), 0);
    spu_cd_audio_push(track.data(), 30000);
    const std::vector<i16> with = play_melody(2);
    EXPECT_FALSE(info().proven);
    EXPECT_STREQ(info().reason, "CD/XA input uses the complete canonical mix");

    spu_shadow_set_enabled(false);
    start();
    play_melody(10);
    spu_write(CD_LEFT, 0x4000);
    spu_cd_audio_push(track.data(), 30000);
    EXPECT_EQ(play_melody(2), with);
}

TEST_F(SpuShadow, TheEnvironmentOverridesTheSetting) {
    struct Case {
        const char* value;
        bool setting, enabled;
    };
    for (const Case& c : {Case{"0", true, false},
                          {"", true, false},
                          {"no", true, false},
                          {"yes", false, true},
                          {"1", false, true},
                          {nullptr, true, true},
                          {nullptr, false, false}}) {
        if (c.value)
            setenv("PSX_AUDIO_SHADOW", c.value, 1);
        else
            unsetenv("PSX_AUDIO_SHADOW");
        spu_shadow_set_enabled(c.setting);
        EXPECT_EQ(spu_shadow_enabled(), c.enabled) << (c.value ? c.value : "unset");
    }
    unsetenv("PSX_AUDIO_SHADOW");
}

// --- The comparison ---

// Lets the verifier judge music with changing loudness. The shadow is `ratio` times as loud. Unless `alike` is set, its
// loudness changes independently.
static void judge(ShadowVerifier& v, int windows, float ratio, bool alike = true) {
    static u64 frame = 0;
    for (int i = 0; i < windows * 65536; ++i, ++frame) {
        const float loudness = 0.3f + 0.2f * std::sin(static_cast<float>(frame % 30000) / 30000 * 6.2832f);
        const float other = 0.3f + 0.2f * std::sin(static_cast<float>(frame % 7000) / 7000 * 6.2832f);
        const float shadow = (alike ? loudness : other) * ratio;
        shadow_verifier_judge(&v, loudness, loudness, shadow, shadow);
    }
}

TEST(ShadowVerifier, RequiresMoreProofAfterEachMismatch) {
    static ShadowVerifier v;
    shadow_verifier_init(&v);
    judge(v, 1, 1.0f);
    EXPECT_TRUE(v.proven);
    for (const int needed : {2, 4, 8, 16, 16}) {
        judge(v, 2, 1.0f, false);
        EXPECT_TRUE(v.proven);
        judge(v, 1, 1.0f, false);
        EXPECT_FALSE(v.proven);
        EXPECT_NE(std::string(v.reason).find("shadow/canon correlation"), std::string::npos);
        judge(v, needed - 1, 1.0f);
        EXPECT_FALSE(v.proven) << needed;
        judge(v, 1, 1.0f);
        EXPECT_TRUE(v.proven) << needed;
    }
    EXPECT_EQ(v.reverts, 5u);
    for (int i = 0; i < 10 * 65536; ++i) shadow_verifier_judge(&v, 0, 0, 0.5f, 0.5f);
    EXPECT_TRUE(v.proven) << "silence says nothing";
}

TEST(ShadowVerifier, CalibratesTheShadowsLevel) {
    static ShadowVerifier v;
    shadow_verifier_init(&v);
    judge(v, 3, 2.0f);
    EXPECT_FALSE(v.proven);
    EXPECT_TRUE(v.calibrated);
    EXPECT_NEAR(v.gain, 0.5f, 0.01f);
    judge(v, 1, 2.0f * v.gain);
    EXPECT_TRUE(v.proven);
}
