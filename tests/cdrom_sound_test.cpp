// Tests the sound that the drive plays, measured at the sound chip's output. It comes from audio tracks, or is interleaved with
// data sectors.
#include "common/bytes.h"
#include "tests/cdrom_rig.h"
#include "tests/spu_rig.h"
#include "tools/make_disc/streams.h"

#include <gtest/gtest.h>

using namespace drive;

namespace {

constexpr u32 STREAM_LBA = 100;

std::vector<i16> s_heard;
void record(i16* frames, int count) { s_heard.insert(s_heard.end(), frames, frames + 2 * count); }

Sound tone(double left, double right, u32 rate, double seconds) {
    Sound sound = {rate, 2, {}};
    for (u32 i = 0; i < u32(rate * seconds); i++)
        for (double hertz : {left, right})
            sound.samples.push_back(i16(std::lround(16000 * std::sin(2 * std::numbers::pi * hertz * i / rate))));
    return sound;
}

// Returns one second of sound from one side. It begins a quarter of a second after the first sound.
std::vector<double> second_of(int side) {
    size_t begin = 0;
    while (begin < s_heard.size() && !s_heard[begin]) begin++;
    begin = (begin / 2 + 11025) * 2 + size_t(side);
    std::vector<double> samples;
    for (size_t i = begin; i < s_heard.size() && samples.size() < 44100; i += 2) samples.push_back(s_heard[i]);
    return samples;
}

// Expects the tone at its original level, without gaps or crackling.
void expect_tone(int side, double hertz, double level = 16000) {
    const std::vector<double> samples = second_of(side);
    ASSERT_EQ(samples.size(), 44100u);
    const double heard = spu_rig::amplitude_at(samples, hertz);
    double power = 0;
    for (double sample : samples) power += sample * sample / double(samples.size());
    EXPECT_NEAR(heard, level, level / 50) << "side " << side;
    EXPECT_LT(std::abs(power - heard * heard / 2), level * level / 200) << "side " << side;
}

struct CdromSound : testing::Test {
    TempFolder folder;
    std::string image = folder.path / "disc.cue";

    void start_machine() {
        drive::power_on(image);
        for (u32 volume : {spu_rig::MAIN_LEFT, spu_rig::MAIN_RIGHT}) spu_write(volume, 0x3FFF);
        for (u32 volume : {spu_rig::CD_LEFT, spu_rig::CD_RIGHT}) spu_write(volume, 0x7FFF);
        spu_write(spu_rig::CONTROL, 0xC001);
        s_heard.clear();
        spu_set_pcm_overlay(record);
    }
    ~CdromSound() override { spu_set_pcm_overlay(nullptr); }

    void make_stream_disc(const std::vector<Sound>& sounds, const StreamOptions& options) {
        DiscFile file;
        file.path = "STREAM.XA";
        file.sector = STREAM_LBA;
        file.bodies = make_sound_stream(sounds, options);
        std::vector<std::string> warnings;
        const auto data = std::make_shared<FileSystem>("DISC", std::vector<DiscFile>{file}, warnings);
        write_cue({{{false, 0, data->sector_count()}}, [data](u32 lba, u8* sector) { data->read(lba, sector); }}, image);
    }
    void play_stream(u8 channel, u8 mode = DOUBLE_SPEED | SOUND | FILTER | AUTO_PAUSE) {
        ask(SET_FILTER, {1, channel});
        ask(SET_MODE, {mode});
        ask(SET_LOCATION, disc_time(STREAM_LBA));
        ask(READ);
        EXPECT_EQ(listen().kind, DATA_END);
        EXPECT_FALSE(cdrom_data_read_active());
        psx_advance_cycles(8000000); // lets the sound chip play the rest
        spu_catch_up();
    }
};

TEST_F(CdromSound, InEveryFormatKeepsItsPitchAndLevel) {
    struct Kind {
        u32 rate;
        int channels;
        u32 speed;
    };
    for (const Kind& kind : {Kind{37800, 2, 2}, Kind{37800, 1, 2}, Kind{18900, 2, 1}, Kind{18900, 1, 2}}) {
        SCOPED_TRACE(testing::Message() << kind.rate << " Hz, channels: " << kind.channels);
        const bool stereo = kind.channels == 2;
        make_stream_disc({tone(300, stereo ? 440 : 300, kind.rate, 1.5)}, {1, kind.speed, kind.rate, kind.channels});
        start_machine();
        play_stream(0, u8(SOUND | FILTER | AUTO_PAUSE | (kind.speed == 2 ? DOUBLE_SPEED : 0)));
        expect_tone(0, 300);
        expect_tone(1, stereo ? 440 : 300);
    }
}

TEST_F(CdromSound, FollowsFilterVolumeAndMute) {
    make_stream_disc({tone(300, 440, 37800, 1.5), tone(500, 700, 37800, 1.5)}, {});
    start_machine();
    play_stream(1);
    expect_tone(0, 500);
    expect_tone(1, 700);

    start_machine();
    set(2, 2, 0x00); // volume from the left channel to the left side
    set(2, 3, 0x40); // from left to right
    set(3, 1, 0x00); // from right to right
    set(3, 2, 0x80); // from right to left
    set(3, 3, 0x20);
    play_stream(0);
    expect_tone(0, 440);
    expect_tone(1, 300, 8000);

    start_machine();
    ask(MUTE);
    play_stream(0);
    EXPECT_EQ(std::count(s_heard.begin(), s_heard.end(), 0), i64(s_heard.size()));
}

struct AudioTracks : CdromSound {
    // A data track, and two audio tracks with 51 and 37 sectors of sound. Each audio track begins with 150 sectors of silence.
    const Disc disc = small_disc();
    const u32 second = disc.tracks[0].count + 150, third = second + 51 + 150, end = third + 37;
    AudioTracks() {
        write_cue(disc, image);
        start_machine();
    }
};

TEST_F(AudioTracks, ArePlayedUnchanged) {
    ask(PLAY, {2});
    EXPECT_EQ(ask(GET_TRACK_LOCATION)[0], 2);
    EXPECT_EQ(listen().kind, DATA_END); // the disc has ended, so the third track was played, too
    psx_advance_cycles(1000000);
    spu_catch_up();
    u8 sector[2352];
    disc.read(second, sector);
    const i16 first = i16(load_le16(sector));
    size_t at = 0;
    while (at < s_heard.size() && std::abs(s_heard[at] - first) > 3) at += 2;
    for (u32 lba = second; lba < end; lba++) {
        disc.read(lba, sector);
        for (u32 i = 0; i < 1176; i++, at++) {
            ASSERT_LT(at, s_heard.size());
            ASSERT_NEAR(s_heard[at], i16(load_le16(sector + 2 * i)), 3) << "sector " << lba << ", sample " << i;
        }
    }
}

TEST_F(AudioTracks, EndWithAutomaticPause) {
    ask(SET_MODE, {AUTO_PAUSE});
    send(PLAY, {2});
    acknowledge();
    EXPECT_EQ(wait_for(DATA_END), 51u * 451584);
    EXPECT_EQ(answer(), Bytes{0x02});
    acknowledge();
    ask(SET_LOCATION, disc_time(third + 30)); // the middle of the third track
    send(PLAY);
    acknowledge();
    EXPECT_EQ(wait_for(DATA_END), 7u * 451584);
}

TEST_F(AudioTracks, ContinueAfterAPause) {
    ask(SET_MODE, {AUTO_PAUSE});
    ask(SET_LOCATION, disc_time(second));
    send(PLAY);
    acknowledge();
    psx_advance_cycles(20 * 451584);
    ask(PAUSE);
    EXPECT_EQ(listen().kind, COMPLETE);
    const Bytes location = ask(GET_TRACK_LOCATION);
    EXPECT_EQ(Bytes(location.end() - 3, location.end()), disc_time(second + 20));
    send(PLAY);
    acknowledge();
    EXPECT_EQ(wait_for(DATA_END), 31u * 451584);
}

TEST_F(AudioTracks, ReportTheirPosition) {
    ask(SET_MODE, {REPORT});
    ask(PLAY, {2});
    for (int i = 0; i < 4; i++) {
        const Said said = listen();
        ASSERT_EQ(said.kind, DATA_READY);
        ASSERT_EQ(said.answer.size(), 8u);
        const u32 at = (second + 150 + 9) / 10 * 10 + u32(i) * 10; // counted from the start of the disc
        const bool relative = at % 75 / 10 % 2;
        Bytes time = relative ? disc_time(at - 150 - second - 150) : disc_time(at - 150);
        if (relative) time[1] |= 0x80;
        EXPECT_EQ(Bytes(said.answer.begin(), said.answer.begin() + 6), (Bytes{0x82, 2, 1, time[0], time[1], time[2]}));
        EXPECT_GT(said.answer[7], 0x7E); // noise is loud
    }
}

} // namespace
