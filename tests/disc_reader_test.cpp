#include "runtime/disc/disc_identity.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>

using PS1::ISOReader;

// Returns `count` sectors, each filled with its number, starting at 1. Raw sectors also get their sync pattern.
static std::string sectors(u32 count, u32 size, bool sync = true) {
    std::string image;
    for (u32 i = 0; i < count; i++) {
        std::string sector(size, static_cast<char>(i + 1));
        if (sync && size == 2352) sector.replace(0, 12, std::string("\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0", 12));
        image += sector;
    }
    return image;
}

// Returns the number that a sector is filled with. Returns 0 for a gap, or -1 if there is no such sector.
static int stamp(ISOReader& disc, u32 lba) {
    u8 sector[2048];
    return disc.ReadSector(lba, sector) ? sector[100] : -1;
}

TEST(DiscReader, OneDiscIsTheSameInEveryKindOfImage) {
    const TempFolder folder;
    const Disc disc = small_disc();
    write_cue(disc, folder.path / "one.cue");
    write_cue(disc, folder.path / "many.cue", true);
    write_chd(disc, folder.path / "all.chd");
    for (const char* codec : {"cdzl", "cdlz", "cdfl", "cdzs"})
        write_chd(disc, folder.path / (std::string(codec) + ".chd"), {{codec}, 8});
    write_chd(disc, folder.path / "plain.chd", {{}, 8});
    write_chd(disc, folder.path / "large.chd", {{"cdzl", "cdfl"}, 30}); // hunks whose lengths take three bytes

    ISOReader first;
    ASSERT_TRUE(first.Open((folder.path / "one.cue").string()));
    ASSERT_EQ(first.TrackCount(), 3);
    EXPECT_EQ(first.TrackStartLBA(2), disc.tracks[0].count + 150);
    EXPECT_EQ(first.GetSectorCount(), disc.sector_count());
    const std::string fingerprint = PSXTovelV4::identify_disc(folder.path / "one.cue").toc_fingerprint;
    EXPECT_EQ(fingerprint.size(), 64u);

    for (const char* name : {"many.cue", "all.chd", "cdzl.chd", "cdlz.chd", "cdfl.chd", "cdzs.chd", "plain.chd", "large.chd"}) {
        ISOReader other;
        ASSERT_TRUE(other.Open((folder.path / name).string())) << name;
        EXPECT_EQ(other.GetVolumeID(), "TESTDISC") << name;
        EXPECT_EQ(PSXTovelV4::identify_disc(folder.path / name).toc_fingerprint, fingerprint) << name;
        for (int track = 1; track <= 3; track++)
            EXPECT_EQ(track_digest(other, track), track_digest(first, track)) << name << ", track " << track;
    }
}

TEST(DiscReader, AddressesStartAfterTheFirstPregap) {
    const TempFolder folder;
    const Disc disc = small_disc();
    write_cue(disc, folder.path / "a.cue", true);
    ISOReader plain;
    ASSERT_TRUE(plain.Open((folder.path / "a.cue").string()));
    const PSXTovelV4::DiscIdentity known = PSXTovelV4::identify_disc(folder.path / "a.cue");

    const std::string sheet = read_all(folder.path / "a.cue"), first_index = "INDEX 01 00:00:00";
    const size_t at = sheet.find(first_index);
    ASSERT_NE(at, sheet.npos) << sheet;
    const std::string file = std::filesystem::path(plain.GetBinPath()).filename().string();
    folder.write("stored.bin", sectors(150, 2352) + read_all(plain.GetBinPath()));
    std::string in_no_file = sheet, in_the_file = sheet;
    in_no_file.insert(at, "PREGAP 00:02:00\n");
    in_the_file.replace(at, first_index.size(), "INDEX 00 00:00:00\nINDEX 01 00:02:00");
    in_the_file.replace(in_the_file.find(file), file.size(), "stored.bin");
    for (const std::string& text : {in_no_file, in_the_file}) {
        const std::filesystem::path cue = folder.write("b.cue", text);
        ISOReader other;
        ASSERT_TRUE(other.Open(cue.string())) << text;
        for (int track = 1; track <= 3; track++)
            EXPECT_EQ(track_digest(other, track), track_digest(plain, track)) << text << track;
        const PSXTovelV4::DiscIdentity identity = PSXTovelV4::identify_disc(cue);
        EXPECT_EQ(identity.toc_fingerprint, known.toc_fingerprint) << text;
        EXPECT_EQ(identity.volume_id, known.volume_id) << text;
        EXPECT_EQ(identity.serial, "SLUS-12345") << text;
        EXPECT_EQ(identity.message, "") << text;
    }
}

TEST(DiscReader, SingleFilesAreRawOrCooked) {
    const TempFolder folder;
    const struct {
        const char* name;
        std::string content;
        u32 count;
        bool raw;
    } cases[] = {
        {"raw.bin", sectors(3, 2352), 3, true},
        {"cooked.iso", sectors(4, 2048), 4, false},
        {"cooked_of_raw_size.img", std::string(2352 * 128, 'x'), 147, false},
        {"tiny.car", "0123456789", 0, false},
        {"partial.bin", sectors(2, 2352) + "rest", 2, true},
    };
    for (const auto& c : cases) {
        ISOReader disc;
        ASSERT_TRUE(disc.Open(folder.write(c.name, c.content).string())) << c.name;
        EXPECT_EQ(disc.GetSectorCount(), c.count) << c.name;
        EXPECT_EQ(disc.TrackCount(), 1) << c.name;
        EXPECT_FALSE(disc.TrackIsAudio(1)) << c.name;
        u8 sector[2352];
        EXPECT_EQ(disc.ReadRawSector(0, sector), c.raw) << c.name;
        EXPECT_EQ(disc.ReadSector(0, sector), c.count > 0) << c.name;
        EXPECT_FALSE(disc.ReadSector(c.count, sector)) << c.name;
        bool raw = !c.raw;
        EXPECT_TRUE(ISOReader::FirstFileIsRaw((folder.path / c.name).string(), &raw)) << c.name;
        EXPECT_EQ(raw, c.raw) << c.name;
    }
    ISOReader disc;
    EXPECT_FALSE(disc.Open(folder.write("empty.bin", "").string()));
    EXPECT_FALSE(disc.Open(folder.path.string()));
    EXPECT_FALSE(disc.Open((folder.path / "missing.bin").string()));
    EXPECT_EQ(disc.GetSectorCount(), 0u);
}

TEST(DiscReader, GapsInACueSheetMoveLaterTracks) {
    const TempFolder folder;
    folder.write("a.bin", sectors(20, 2352));
    folder.write("b.bin", sectors(5, 2352, false));
    const auto cue = folder.write("a.cue", "FILE a.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\nPOSTGAP 00:00:03\n"
                                           "TRACK 02 AUDIO\nPREGAP 00:00:04\nINDEX 00 00:00:10\nINDEX 01 00:00:12\n"
                                           "FILE b.bin BINARY\nTRACK 03 AUDIO\nINDEX 01 00:00:00\n");
    ISOReader disc;
    ASSERT_TRUE(disc.Open(cue.string()));
    EXPECT_EQ(disc.GetSectorCount(), 20u + 3 + 4 + 5);
    EXPECT_EQ(disc.TrackPregapLBA(2), 13u);
    EXPECT_EQ(disc.TrackStartLBA(2), 19u);
    EXPECT_EQ(disc.TrackStartLBA(3), 27u);
    EXPECT_EQ(disc.TrackPregapLBA(3), 27u);
    EXPECT_EQ(disc.TrackStartLBA(4), 0u);
    const int expected[][2] = {{0, 1}, {9, 10}, {10, 0}, {16, 0}, {17, 11}, {26, 20}, {27, 1}, {31, 5}, {32, -1}};
    for (const auto& [lba, value] : expected) EXPECT_EQ(stamp(disc, static_cast<u32>(lba)), value) << lba;
}

TEST(DiscReader, CueSheetsThatCantBeMounted) {
    const TempFolder folder;
    folder.write("a.bin", sectors(4, 2352));
    std::string many = "FILE a.bin BINARY\n";
    for (int i = 1; i <= 100; i++) many += "TRACK " + std::to_string(i) + " AUDIO\nINDEX 01 00:00:00\n";
    const std::string track = "FILE a.bin BINARY\nTRACK 01 MODE2/2352\n";
    const std::string cases[] = {
        "",
        "FILE missing.bin BINARY\n",
        "FILE a.bin WAVE\n",
        "FILE . BINARY\n",
        "FILE a.bin BINARY\nTRACK 01 MODE2/2336\nINDEX 01 00:00:00\n",
        track + "INDEX 01 00:00:00\nTRACK 02 MODE1/2048\nINDEX 01 00:00:02\n",
        track + "INDEX 01 -1:00:00\n",
        track + "PREGAP 70000:00:00\nINDEX 01 00:00:00\n",
        track + "INDEX 01 00:00:00\nPOSTGAP 90:00:00\nTRACK 02 AUDIO\nPREGAP 90:00:00\nINDEX 01 00:00:02\n",
        many,
    };
    for (const std::string& text : cases) {
        ISOReader disc;
        EXPECT_FALSE(disc.Open(folder.write("b.cue", text).string())) << text.substr(0, 80);
    }
}

TEST(DiscReader, FindsFilesByName) {
    std::vector<DiscFile> files;
    files.push_back(memory_file("SYSTEM.CNF", {'a', 'b', 'c'}));
    const std::vector<u8> content = noise(5000, 3);
    files.push_back(memory_file("DATA/MOVIE.STR", content));
    files.push_back(memory_file("DATA/SUB/X.BIN", {1}));
    for (int i = 0; i < 60; i++) files.push_back(memory_file("MANY/F" + std::to_string(i), {1})); // two sectors of names
    std::vector<std::string> warnings;
    const auto data = std::make_shared<FileSystem>("VOL", std::move(files), warnings);
    EXPECT_EQ(warnings.size(), 1u);
    const Disc source = {{{false, 0, data->sector_count()}}, [data](u32 lba, u8* sector) { data->read(lba, sector); }};
    const TempFolder folder;
    ASSERT_TRUE(write_iso(source, folder.path / "a.iso"));

    ISOReader disc;
    ASSERT_TRUE(disc.Open((folder.path / "a.iso").string()));
    PS1::ISOFileEntry entry;
    EXPECT_TRUE(disc.FindFile("system.cnf", entry));
    EXPECT_EQ(entry.name, "SYSTEM.CNF");
    EXPECT_TRUE(disc.FindFile("data\\movie.str", entry));
    EXPECT_TRUE(disc.FindFile("/DATA/SUB/X.BIN", entry));
    EXPECT_EQ(entry.size, 1u);
    for (const char* name : {"SYSTEM.CNF;1", "DATA/MOVIE.STR/X.BIN", "DATA/X.BIN", "NOTHING", ""})
        EXPECT_FALSE(disc.FindFile(name, entry)) << name;
    EXPECT_EQ(disc.ListFiles().size(), 3u);
    EXPECT_EQ(disc.ListFiles("many").size(), 60u);
    EXPECT_TRUE(disc.ListFiles("SYSTEM.CNF").empty());

    std::vector<u8> out(6000);
    EXPECT_EQ(disc.ReadFile("DATA/MOVIE.STR", out.data(), out.size()), 5000u);
    EXPECT_TRUE(std::equal(content.begin(), content.end(), out.begin()));
    EXPECT_EQ(disc.ReadFile("SYSTEM.CNF", out.data(), 2), 2u);
    EXPECT_EQ(disc.ReadFile("SYSTEM.CNF", out.data(), 0), 0u);
}
