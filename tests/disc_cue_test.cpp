#include "runtime/disc/cue_sheet.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>

using PSXTovelV4::CueSheet;
using PSXTovelV4::CueTrack;

static CueSheet parse(const std::string& text) {
    TempFolder folder;
    folder.write("game (disc 1).bin", "x");
    folder.write("sub/two.bin", "x");
    return PSXTovelV4::parse_cue_sheet(folder.write("a.cue", text));
}

TEST(CueSheet, ReadsFilesTracksAndGaps) {
    const CueSheet sheet = parse("\xEF\xBB\xBFREM made by hand\r\n"
                                 "INDEX 01 00:00:00\r\n" // comes before any FILE, so it is ignored
                                 "  file \"GAME (Disc 1).BIN\" binary\r\n"
                                 "TITLE \"Profile\"\r\n" // contains FILE, but isn't one
                                 "  TRACK 01 MODE2/2352\r\n"
                                 "    TITLE \"FILE of\"\r\n"
                                 "    INDEX 01 00:00:00\r\n"
                                 "    POSTGAP 00:00:10\r\n"
                                 "FILE sub\\two.bin BINARY\n"
                                 "  TRACK 02 AUDIO\n"
                                 "    POSTGAP 00:09:00\n" // comes before INDEX 01, so it is ignored
                                 "    PREGAP 00:02:00\n"
                                 "    INDEX 00 00:01:00\n"
                                 "    INDEX 01 03:10:05\n"
                                 "    INDEX 02 05:00:00\n");
    ASSERT_TRUE(sheet.opened);
    EXPECT_TRUE(sheet.usable());
    ASSERT_EQ(sheet.files.size(), 2u);
    EXPECT_EQ(sheet.files[0].name, "GAME (Disc 1).BIN");
    EXPECT_EQ(sheet.files[0].path.filename(), "game (disc 1).bin");
    EXPECT_EQ(sheet.files[1].path.filename(), "two.bin");
    ASSERT_EQ(sheet.tracks.size(), 2u);
    const CueTrack &data = sheet.tracks[0], &audio = sheet.tracks[1];
    EXPECT_EQ(data.postgap, 10);
    EXPECT_EQ(data.sector_size, 2352);
    EXPECT_FALSE(data.has_index0);
    EXPECT_TRUE(audio.audio);
    EXPECT_EQ(audio.file_index, 1u);
    EXPECT_EQ(audio.index0, 75);
    EXPECT_EQ(audio.index1, 14255);
    EXPECT_EQ(audio.pregap, 150);
    EXPECT_EQ(audio.postgap, 0);
    EXPECT_EQ(sheet.data_file_index(), 0u);
}

TEST(CueSheet, TrackModesSetTheSectorSize) {
    const struct {
        const char* mode;
        int sector_size;
    } cases[] = {{"MODE2/2352", 2352}, {"MODE1/2048", 2048}, {"mode2/2336", 2336}, {"MODE2/2340", 0},
                 {"MODE2/23520", 0},   {"MODE2", 0},         {"AUDIO", 2352}};
    for (const auto& c : cases) {
        const CueSheet sheet = parse("FILE a BINARY\nTRACK 01 " + std::string(c.mode) + "\nINDEX 01 00:00:00\n");
        ASSERT_EQ(sheet.tracks.size(), 1u) << c.mode;
        EXPECT_EQ(sheet.tracks[0].sector_size, c.sector_size) << c.mode;
    }
}

TEST(CueSheet, FindsFilesNamedOnAnotherComputer) {
    EXPECT_TRUE(parse("FILE \"C:\\Games\\Game (Disc 1).bin\" BINARY\n").usable());
    TempFolder folder;
    folder.write("D\u00e9mon.bin", "x");
    EXPECT_TRUE(PSXTovelV4::parse_cue_sheet(folder.write("a.cue", "FILE \"D\xE9mon.bin\" BINARY\n")).usable());
}

TEST(CueSheet, FindsRenamedFiles) {
    const struct {
        // The name of the sheet, the files that it names, and the files that exist. File names are separated by slashes.
        const char *sheet, *files, *existing;
        bool usable;
    } cases[] = {{"New.cue", "Old.bin", "new.BIN", true},
                 {"New.cue", "Old (Track 1).bin/Old (Track 2).bin", "New (Track 1).bin/New (Track 2).bin", true},
                 {"New.cue", "Old (Track 1).bin/Old (Track 2).bin", "New (Track 1).bin/Old (Track 2).bin", true},
                 {"New.cue", "Old (Track 1).bin/Old (Track 2).bin", "New.bin/Old (Track 2).bin", true},
                 {"New.cue", "Old (Track 1).bin/Old (Track 2).bin", "New (Track 1).bin/New.bin", false},
                 {"\u30bd.cue", "\x83\x5C (Track 1).bin/\x83\x5C (Track 2).bin", // in Shift-JIS, where this letter has a \ byte
                  "\u30bd (Track 1).bin/\u30bd (Track 2).bin", true}};
    for (const auto& c : cases) {
        const TempFolder folder;
        std::string name, text;
        for (std::istringstream names(c.existing); std::getline(names, name, '/');) folder.write(name, "x");
        for (std::istringstream names(c.files); std::getline(names, name, '/');) text += "FILE \"" + name + "\" BINARY\r\n";
        EXPECT_EQ(PSXTovelV4::parse_cue_sheet(folder.write(c.sheet, text)).usable(), c.usable) << c.existing;
    }
}

TEST(CueSheet, APregapInThePreviousFileIsIgnored) {
    const CueSheet sheet = parse("FILE sub/two.bin BINARY\nTRACK 02 AUDIO\nINDEX 00 00:00:07\n"
                                 "FILE sub/two.bin BINARY\nINDEX 01 00:00:00\n");
    ASSERT_EQ(sheet.tracks.size(), 1u);
    EXPECT_EQ(sheet.tracks[0].file_index, 1u);
    EXPECT_FALSE(sheet.tracks[0].has_index0);
}

TEST(CueSheet, ReportsWhatCantBeMounted) {
    EXPECT_TRUE(parse("FILE \"sub/two.bin\" WAVE\n").has_non_binary_file());
    EXPECT_TRUE(parse("FILE sub/two.bin\n").has_non_binary_file());
    EXPECT_FALSE(parse("FILE missing.bin BINARY\n").usable());
    EXPECT_FALSE(parse("").usable());
    EXPECT_TRUE(parse("FILE \"no end BINARY\n").files.empty());
    EXPECT_FALSE(PSXTovelV4::parse_cue_sheet("/nowhere/a.cue").opened);
}

TEST(CueSheet, InvalidTimesAreOutOfRange) {
    for (const char* place : {"-1:00:00", "00:-1:00", "99999999999:00:00", "99999:00:00"}) {
        const CueSheet sheet = parse("FILE a BINARY\nTRACK 01 AUDIO\nINDEX 01 " + std::string(place) + "\n");
        ASSERT_EQ(sheet.tracks.size(), 1u) << place;
        EXPECT_TRUE(sheet.tracks[0].index1 < 0 || sheet.tracks[0].index1 > 450000) << place;
    }
}
