// Runs our own guest software with discs of every kind: the kernel boots, and a program loads files and plays sound.
#include "common/crc32.h"
#include "platform/process.h"
#include "tests/disc_rig.h"
#include "tests/spu_rig.h"
#include "tools/make_disc/pack_folder.h"
#include "tools/make_disc/streams.h"

#include <gtest/gtest.h>

namespace {

std::string run(std::vector<std::string> arguments) {
    enum { RUN_TIMEOUT_MS = 600000 };
    ProcessStart start;
    start.arguments = {"bin/run_exe", "--seconds", "60"};
    start.arguments.insert(start.arguments.end(), arguments.begin(), arguments.end());
    start.errors = ProcessOutput::inherited;
    return process_run(start, RUN_TIMEOUT_MS).output;
}

Disc pack(const std::filesystem::path& folder) {
    std::vector<std::string> warnings;
    return pack_folder(folder, warnings);
}

TEST(Boot, IsTheSameFromEveryKindOfImage) {
    TempFolder out;
    const std::string cue = out.path / "disc.cue", iso = out.path / "disc.iso", chd = out.path / "disc.chd";
    const Disc disc = pack("guest/disc");
    write_cue(disc, cue);
    write_iso(disc, iso);
    write_chd(disc, chd);
    const std::string first = run({"--disc", cue, "--report"}); // the output ends with a digest of the machine
    EXPECT_TRUE(first.starts_with("hello, world\ncycles=")) << first;
    EXPECT_EQ(run({"--disc", iso, "--report"}), first);
    EXPECT_EQ(run({"--disc", chd, "--report"}), first);
}

Sound tone(double hertz, u32 rate) {
    Sound sound = {rate, 2, {}};
    for (u32 i = 0; i < rate * 3; i++) // 1.5 seconds with two channels
        sound.samples.push_back(i16(std::lround(16000 * std::sin(2 * std::numbers::pi * hertz * (i / 2) / rate))));
    return sound;
}

// Returns a disc with two tracks. The first has a file and a sound stream of 700 Hz, and the second is a tone of 440 Hz.
Disc sounding_disc(const std::vector<u8>& content) {
    DiscFile stream;
    stream.path = "STREAM.XA";
    stream.bodies = make_sound_stream({tone(700, 37800)}, {});
    std::vector<std::string> warnings;
    const auto data =
        std::make_shared<FileSystem>("DISC", std::vector<DiscFile>{memory_file("FILE.BIN", content), stream}, warnings);
    const u32 start = data->sector_count(), length = 112;
    return {{{false, 0, start}, {true, 0, length}}, [=, track = tone(440, 44100)](u32 lba, u8* sector) {
                if (lba < start) return data->read(lba, sector);
                memcpy(sector, &track.samples[(lba - start) * 1176], 2352);
            }};
}

// Returns a tone's level during one second, which begins a quarter of a second after the next sound. Moves `at` past the sound.
double level_after(const Sound& sound, size_t& at, double hertz) {
    while (at < sound.frames() && !sound.samples[2 * at]) at++;
    std::vector<double> second;
    for (size_t i = at + 11025; i < std::min(at + 55125, sound.frames()); i++) second.push_back(sound.samples[2 * i]);
    at += 70000;
    return spu_rig::amplitude_at(second, hertz);
}

TEST(Drive, LoadsAndPlays) {
    TempFolder folder;
    const std::vector<u8> content = noise(1 << 20, 5);
    const std::string image = folder.path / "disc.chd", wav = folder.path / "sound.wav";
    write_chd(sounding_disc(content), image);

    char expected[64];
    snprintf(expected, sizeof expected, "file %08x\ntrack 2\nstream\n", crc32_compute(content.data(), content.size()));
    EXPECT_EQ(run({"guest/test_drive.exe", "--disc", image, "--wav", wav}), expected);
    const Sound sound = read_wav(wav);
    size_t at = 0;
    EXPECT_NEAR(level_after(sound, at, 440), 16000, 100);
    EXPECT_NEAR(level_after(sound, at, 700), 16000, 200);
}

// States are saved while the file is being loaded, while the track plays, and while the stream plays.
TEST(Drive, ContinuesFromAState) {
    TempFolder folder;
    const std::string image = folder.path / "disc.chd", wav = folder.path / "sound.wav", state = folder.path / "state.pst";
    write_chd(sounding_disc(noise(1 << 20, 5)), image);
    const std::string expected = run({"guest/test_drive.exe", "--disc", image, "--wav", wav});
    const Sound sound = read_wav(wav);
    for (const char* seconds : {"2", "4.5", "6.3"}) {
        std::string output =
            run({"guest/test_drive.exe", "--disc", image, "--wav", wav, "--save", state, "--seconds", seconds});
        std::vector<i16> parts = read_wav(wav).samples;
        ASSERT_LT(output, expected) << "the guest has ended before " << seconds << " s";
        output += run({"--load", state, "--disc", image, "--wav", wav});
        const std::vector<i16> rest = read_wav(wav).samples;
        parts.insert(parts.end(), rest.begin(), rest.end());
        EXPECT_EQ(output, expected) << seconds;
        EXPECT_TRUE(parts == sound.samples) << seconds;
    }
}

} // namespace
