#include "common/bytes.h"
#include "tests/disc_rig.h"
#include "tools/make_disc/pack_folder.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

using PS1::ISOReader;

static double tone(size_t i, u32 rate) { return 12000 * std::sin(2 * M_PI * 441 * double(i) / rate); }

// Returns a sine of 441 Hz in stereo. The right side is half as loud as the left.
static std::string tone_wav(double seconds, u32 rate = 44100) {
    const u32 frames = static_cast<u32>(seconds * rate), size = frames * 4;
    std::vector<u8> wav(44 + size);
    std::memcpy(&wav[0], "RIFF", 4);
    std::memcpy(&wav[8], "WAVEfmt ", 8);
    const u16 format[] = {16, 0, 1, 2, u16(rate), u16(rate >> 16), u16(rate * 4), u16(rate * 4 >> 16), 4, 16};
    for (size_t i = 0; i < std::size(format); i++) store_le16(&wav[16 + 2 * i], format[i]);
    std::memcpy(&wav[36], "data", 4);
    store_le32(&wav[40], size);
    for (u32 i = 0; i < frames; i++) {
        store_le16(&wav[44 + 4 * i], static_cast<u16>(static_cast<i16>(tone(i, rate))));
        store_le16(&wav[46 + 4 * i], static_cast<u16>(static_cast<i16>(tone(i, rate) / 2)));
    }
    return {wav.begin(), wav.end()};
}

// Returns a color gradient in the PPM format, which every reader accepts.
static std::string picture(int width, int height) {
    std::string text = "P6 " + std::to_string(width) + " " + std::to_string(height) + " 255\n";
    for (int i = 0; i < width * height; i++)
        for (const int part : {i % width, i / width, 128}) text += static_cast<char>(part);
    return text;
}

struct Packed {
    TempFolder out;
    std::vector<std::string> warnings;
    ISOReader disc;
    explicit Packed(const TempFolder& folder) {
        write_cue(pack_folder(folder.path, warnings), out.path / "a.cue");
        EXPECT_TRUE(disc.Open((out.path / "a.cue").string()));
    }
    PS1::ISOFileEntry find(const std::string& name) {
        PS1::ISOFileEntry entry{};
        EXPECT_TRUE(disc.FindFile(name, entry)) << name;
        return entry;
    }
};

TEST(MakeDisc, PacksAFolder) {
    const TempFolder folder;
    folder.write("main.exe", "program");
    folder.write("data/level-1.bin", "level");
    folder.write("data/deep/x", "");
    folder.write(".hidden", "x");
    std::filesystem::create_directory(folder.path / "saves");
    Packed packed(folder);
    ASSERT_EQ(packed.warnings.size(), 1u);
    EXPECT_NE(packed.warnings[0].find("isn't bootable"), std::string::npos);
    EXPECT_EQ(packed.find("MAIN.EXE").size, 7u);
    EXPECT_EQ(packed.find("DATA/LEVEL_1.BIN").size, 5u);
    EXPECT_TRUE(packed.find("SAVES").directory);
    EXPECT_EQ(packed.disc.ListFiles().size(), 3u);
}

TEST(MakeDisc, FollowsTheLayoutFile) {
    const TempFolder folder;
    folder.write("a.bin", "a");
    folder.write("b.bin", "b");
    folder.write("z.exe", "z");
    folder.write("music/tone.wav", tone_wav(1));
    folder.write("pics/1.ppm", picture(32, 48));
    folder.write("pics/2.ppm", picture(32, 48));
    folder.write("disc.layout", "volume \"Two words\" # and more\n\n"
                                "boot z.exe\n"
                                "file b.bin sector=400\n"
                                "file z.exe\n"
                                "stream xa/song.xa music/tone.wav\n"
                                "movie intro.str pics sound=music/tone.wav\n"
                                "audio music/tone.wav pregap=75\n");
    Packed packed(folder);
    EXPECT_EQ(packed.disc.GetVolumeID(), "TWO_WORDS");
    EXPECT_EQ(packed.find("B.BIN").lba, 400u);
    EXPECT_LT(packed.find("Z.EXE").lba, packed.find("A.BIN").lba);
    // The tone and the pictures aren't on the disc, because they are only sources.
    EXPECT_EQ(packed.disc.ListFiles().size(), 6u);
    char settings[100] = {};
    packed.disc.ReadFile("SYSTEM.CNF", settings, sizeof settings);
    EXPECT_STREQ(settings, "BOOT = cdrom:\\Z.EXE;1\r\nTCB = 4\r\nEVENT = 10\r\nSTACK = 801FFF00\r\n");

    ASSERT_EQ(packed.disc.TrackCount(), 2);
    const u32 start = packed.disc.TrackStartLBA(2);
    EXPECT_EQ(start - packed.disc.TrackPregapLBA(2), 75u);
    EXPECT_EQ(packed.disc.GetSectorCount() - start, 75u);
    u8 sector[2352];
    ASSERT_TRUE(packed.disc.ReadRawSector(start + 1, sector));
    EXPECT_EQ(static_cast<i16>(load_le16(sector + 40)), static_cast<i16>(tone(588 + 10, 44100)));

    // The movie has two frames of 10 sectors. Every eighth sector contains sound.
    const PS1::ISOFileEntry movie = packed.find("INTRO.STR");
    EXPECT_EQ(movie.size, 20u * 2048);
    for (u32 i = 0; i < 20; i++) {
        ASSERT_TRUE(packed.disc.ReadRawSector(movie.lba + i, sector));
        EXPECT_EQ(sector[18] & 0x7E, i % 8 == 7 ? 0x64 : 0x48) << i;
        if (i % 8 == 7) continue;
        EXPECT_EQ(load_le32(sector + 24 + 8), i < 10 ? 1u : 2u) << i;
    }
    EXPECT_EQ(sector[18] & 0x81, 0x81);
}

TEST(MakeDisc, StreamsSoundLikeTheirSource) {
    const TempFolder folder;
    folder.write("tone.wav", tone_wav(0.5));
    folder.write("disc.layout", "stream song.xa tone.wav tone.wav\n");
    Packed packed(folder);
    const PS1::ISOFileEntry song = packed.find("SONG.XA");
    double old[2] = {}, older[2] = {}, error = 0, power = 0;
    size_t frame = 0;
    for (u32 i = 1; i < song.size / 2048; i += 8) { // channel 1
        u8 sector[2352];
        ASSERT_TRUE(packed.disc.ReadRawSector(song.lba + i, sector));
        ASSERT_EQ(sector[17], 1);
        const bool last = i + 8 >= song.size / 2048;
        ASSERT_EQ(sector[18], last ? 0xE5 : 0x64);
        for (int group = 0; group < 18; group++) {
            const u8* g = sector + 24 + 128 * group;
            for (int pair = 0; pair < 4; pair++) {
                for (int k = 0; k < 28; k++, frame++) {
                    for (int side = 0; side < 2; side++) {
                        const int parameter = g[4 + (pair * 2 + side) / 4 * 4 + (pair * 2 + side) % 4];
                        const int nibble = static_cast<i8>(g[16 + 4 * k + pair] << (side ? 0 : 4)) >> 4;
                        constexpr int filters[4][2] = {{0, 0}, {60, 0}, {115, -52}, {98, -55}};
                        const int* f = filters[parameter >> 4];
                        const double value = std::clamp(std::floor((old[side] * f[0] + older[side] * f[1] + 32) / 64) +
                                                            nibble * (4096 >> (parameter & 15)),
                                                        -32768.0, 32767.0);
                        older[side] = old[side];
                        old[side] = value;
                        if (frame < 100 || frame > 18000) continue; // the source begins and ends abruptly
                        const double wanted = tone(frame, 37800) / (side + 1);
                        error += (value - wanted) * (value - wanted);
                        power += wanted * wanted;
                    }
                }
            }
        }
    }
    EXPECT_GE(frame, 18900u);
    EXPECT_GT(10 * std::log10(power / error), 40); // decibels
}

TEST(MakeDisc, MistakesAreExplained) {
    const struct {
        const char *layout, *message;
    } cases[] = {
        {"\nfile gone.bin", "there is no file GONE.BIN"},
        {"boot gone.exe", "there is no file GONE.EXE"},
        {"music a.wav", "disc.layout:1: unknown keyword \"music\""},
        {"audio", "disc.layout:1: \"audio\" needs more arguments"},
        {"audio a.bin b.bin", "disc.layout:1: unexpected \"b.bin\""},
        {"file a.bin sektor=3", "disc.layout:1: \"file\" has no setting sektor"},
        {"file a.bin sector=x", "disc.layout:1: sector=x is invalid"},
        {"boot a.bin tcb=4x", "disc.layout:1: tcb=4x is invalid"},
        {"file a.bin sector=18", "there is no room for A.BIN at its sector"},
        {"boot a.bin\nboot a.bin", "two files would be called SYSTEM.CNF on the disc"},
        {"stream s.xa tone.wav rate=20000", "disc.layout:1: rate must be 37800 or 18900"},
    };
    for (const auto& c : cases) {
        const TempFolder folder;
        folder.write("a.bin", "a");
        folder.write("b.bin", "a");
        folder.write("tone.wav", tone_wav(0.01));
        folder.write("disc.layout", c.layout);
        std::vector<std::string> warnings;
        try {
            pack_folder(folder.path, warnings);
            ADD_FAILURE() << c.layout;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), c.message);
        }
    }
}
