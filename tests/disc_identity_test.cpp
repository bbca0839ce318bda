#include "common/crc32.h"
#include "common/sha1.h"
#include "common/text.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/disc_path.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>

using namespace PSXTovelV4;
namespace fs = std::filesystem;

TEST(DiscPath, FindsTheImageToMount) {
    enum { PLAIN = 0, CUE = 1, AUTO = 2, FALLBACK = 4 };
    const std::string one = "FILE data.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n";
    const std::string audio_first = "FILE audio.bin BINARY\nTRACK 01 AUDIO\nINDEX 01 00:00:00\n"
                                    "FILE data.bin BINARY\nTRACK 02 MODE2/2352\nINDEX 01 00:00:00\n";
    const struct {
        const char* chosen;
        const char *cue_name, *cue; // a cue sheet in the folder that has data.bin and audio.bin
        const char *mount, *data;
        int flags;
        std::string note;
    } cases[] = {
        {"a.cue", "a.cue", one.c_str(), "a.cue", "data.bin", CUE, ""},
        {"a.cue", "a.cue", audio_first.c_str(), "a.cue", "data.bin", CUE, ""},
        {"data.cue", "data.cue", "FILE \"old name.bin\" BINARY\n", "data.cue", "data.bin", CUE, ""}, // sheet and image renamed
        {"game.CHD", "a.cue", one.c_str(), "game.CHD", "game.CHD", PLAIN, ""},
        {"data.bin", "b.cue", one.c_str(), "b.cue", "data.bin", CUE | AUTO, ""},
        {"audio.bin", "b.cue", audio_first.c_str(), "b.cue", "data.bin", CUE | AUTO,
         "Mounting \"b.cue\" instead of \"audio.bin\" so the disc's 2 tracks (including CD audio) are available."},
        {"data.bin", "b.cue", "FILE data.bin BINARY\nFILE audio.bin WAVE\n", "data.bin", "data.bin", PLAIN, ""},
        {"a.cue", "a.cue", "FILE gone.bin BINARY\nFILE data.bin BINARY\n", "data.bin", "data.bin", FALLBACK,
         "The cue sheet \"a.cue\" does not resolve to a usable BINARY payload; falling back to \"data.bin\". "
         "CD audio tracks described by the cue will not be available."},
        {"data.cue", "x.cue", "", "data.bin", "data.bin", FALLBACK,
         "The cue sheet \"data.cue\" does not resolve to a usable BINARY payload; falling back to "
         "\"data.bin\". CD audio tracks described by the cue will not be available."},
        {"a.cue", "x.cue", "", "a.cue", "a.cue", PLAIN, "The cue sheet \"a.cue\" could not be read."},
        {"a.cue", "a.cue", "REM\n", "a.cue", "a.cue", PLAIN, "The cue sheet \"a.cue\" names no FILE."},
        {"a.cue", "a.cue", "FILE data.bin MP3\n", "a.cue", "a.cue", PLAIN,
         "The cue sheet \"a.cue\" references a non-BINARY track payload (WAVE/MP3), which has no fixed "
         "sector geometry and cannot be mounted."},
        {"a.cue", "a.cue", "FILE \"no 1.bin\" BINARY\nFILE no2.bin BINARY\n", "a.cue", "a.cue", PLAIN,
         "The cue sheet \"a.cue\" references files that are not next to it: \"no 1.bin\", \"no2.bin\"."},
    };
    for (const auto& c : cases) {
        const TempFolder folder;
        folder.write("data.bin", "x");
        folder.write("audio.bin", "x");
        folder.write(c.cue_name, c.cue);
        const DiscPathResolution r = resolve_disc_path(folder.path / c.chosen);
        const std::string what = std::string(c.chosen) + " with " + c.cue;
        EXPECT_EQ(r.mount_path.filename(), c.mount) << what;
        EXPECT_EQ(r.data_path.filename(), c.data) << what;
        EXPECT_EQ(r.mounted_via_cue * CUE + r.cue_auto_selected * AUTO + r.cue_fallback * FALLBACK, c.flags) << what;
        EXPECT_EQ(r.note, c.note) << what;
    }
    EXPECT_TRUE(resolve_disc_path("").mount_path.empty());
    EXPECT_EQ(resolve_disc_path("x.chd").mount_path, fs::current_path() / "x.chd");
}

TEST(DiscIdentity, SerialFromBootFile) {
    const struct {
        std::string text, serial;
    } cases[] = {
        {"BOOT = cdrom:\\SLUS_123.45;1\r\n", "SLUS-12345"},
        {"BOOT=CDROM:/dir/scES_000.01x", "SCES-00001"},
        {"cdrom:\\MAIN.EXE;1 cdrom:SLPS_999.99", "SLPS-99999"},
        {"cdrom:\\SLU_123.45;1", ""},
        {"cdrom:\\\\/", ""},
        {"cdrom:", ""},
        {":", ""},
        {std::string("cdrom:ABCD_123.45\0ZZ", 20), "ABCD-12345"},
    };
    for (const auto& c : cases) {
        // The buffer has exactly the size of the text, so that the sanitizer notices reads past its end.
        const std::vector<u8> buffer(c.text.begin(), c.text.end());
        EXPECT_EQ(scan_boot_serial(buffer), c.serial) << c.text;
    }
    EXPECT_EQ(region_from_serial("slus"), "NTSC-U");
    EXPECT_EQ(region_from_serial("SCED-00001"), "PAL");
    EXPECT_EQ(region_from_serial("ESPM"), "NTSC-J");
    EXPECT_EQ(region_from_serial("SLU"), "");
    EXPECT_EQ(region_from_serial("ABCD-12345"), "");
}

TEST(DiscIdentity, EveryKindOfImageIsRecognized) {
    const TempFolder folder;
    const Disc disc = small_disc();
    write_cue(disc, folder.path / "a.cue");
    write_iso(disc, folder.path / "b.iso");
    write_chd(disc, folder.path / "c.chd", {{"cdzl"}, 8});
    const std::string whole = read_all(folder.path / "a.bin"), cooked = read_all(folder.path / "b.iso");
    const u32 whole_crc = crc32_compute(whole.data(), whole.size());
    // Disc databases list the checksum of the data track alone, but the image also has the audio tracks.
    Sha1 data_track;
    data_track.update(whole.data(), disc.tracks[0].count * 2352);
    const std::string data_sha1 = hex_text(data_track.finish());
    const struct {
        const char* name;
        u32 crc;
        int tracks;
        bool full; // set if the image has all tracks
    } cases[] = {{"a.cue", whole_crc, 3, true},
                 {"a.bin", whole_crc, 3, true},
                 {"c.chd", whole_crc, 3, true},
                 {"b.iso", crc32_compute(cooked.data(), cooked.size()), 1, false}};
    write_iso(small_disc(5001), folder.path / "next_version.iso");
    const std::string files = disc_files_fingerprint(folder.path / "a.cue");
    EXPECT_NE(disc_files_fingerprint(folder.path / "next_version.iso"), files);
    for (const auto& c : cases) {
        NetplayDiscExpect expect;
        expect.require_full_cue = true;
        const DiscIdentity identity =
            identify_disc(folder.path / c.name, "slus-12345", c.crc, true, true, &expect, {}, data_sha1);
        EXPECT_TRUE(identity.opened && identity.iso_found && identity.toc_available) << c.name;
        EXPECT_EQ(identity.volume_id, "TEST DISC") << c.name;
        EXPECT_EQ(identity.serial, "SLUS-12345") << c.name;
        EXPECT_EQ(identity.region, "NTSC-U") << c.name;
        EXPECT_TRUE(identity.serial_match && identity.crc_computed && identity.crc_match) << c.name;
        EXPECT_EQ(identity.sha1_match, c.full) << c.name;
        EXPECT_EQ(identity.track_count, c.tracks) << c.name;
        EXPECT_EQ(identity.netplay_ok, c.full) << c.name;
        EXPECT_EQ(disc_files_fingerprint(folder.path / c.name), files) << c.name;
        EXPECT_FALSE(identify_disc(folder.path / c.name, "SLUS-54321").serial_match) << c.name;
    }
}

TEST(DiscIdentity, ReportsHowMuchIsMissing) {
    const TempFolder folder;
    Disc disc = small_disc(3 << 20);
    disc.tracks.resize(1);
    write_cue(disc, folder.path / "a.cue");
    write_iso(disc, folder.path / "a.iso");
    write_chd(disc, folder.path / "a.chd", {{"cdzl"}, 8});
    EXPECT_EQ(identify_disc(folder.path / "a.cue").cut, "");
    for (const char* file : {"a.bin", "a.iso", "a.chd"}) {
        const fs::path image = folder.path / file;
        const u64 size = fs::file_size(image);
        for (const u64 left : {70, 40, 10}) {
            fs::resize_file(image, size * left / 100);
            const DiscIdentity identity = identify_disc(image);
            const std::string text = "The disc image is incomplete: " + std::to_string(100 - left) + "% of it is missing.";
            EXPECT_EQ(identity.opened ? identity.cut : identity.message, text) << file;
        }
    }
}

TEST(DiscIdentity, ReportsMissingMusic) {
    const TempFolder folder;
    write_cue(small_disc(100000), folder.path / "a.cue");
    PS1::ISOReader disc;
    ASSERT_TRUE(disc.Open((folder.path / "a.cue").string()) && disc.TrackIsAudio(2));
    EXPECT_EQ(identify_disc(folder.path / "a.cue").cut, "");
    fs::copy(folder.path / "a.bin", folder.path / "without sheet.bin");
    EXPECT_EQ(identify_disc(folder.path / "a.bin").missing, "");
    const std::string sheet = "FILE \"a.bin\" BINARY\n  TRACK 01 MODE2/2352\n    INDEX 01 00:00:00\n";
    for (const fs::path& disc : {folder.path / "without sheet.bin", folder.write("data alone.cue", sheet)})
        EXPECT_EQ(identify_disc(disc).missing, "This disc has music, but no .cue file lists its tracks.") << disc;

    Disc data = small_disc();
    data.tracks.resize(1);
    write_iso(data, folder.path / "data.iso");
    std::string image = read_all(folder.path / "data.iso");
    EXPECT_EQ(identify_disc(folder.path / "data.iso").missing, "");
    const size_t name = image.find("NOISE.BIN;1"), attributes = name + 11 + 4; // positions in the file's directory entry
    image[attributes] = 0x45; // marks the file as one that stands for an audio track
    EXPECT_NE(identify_disc(folder.write("track 1.iso", image)).missing, "");

    fs::resize_file(folder.path / "a.bin", u64(disc.TrackPregapLBA(2)) * 2352);
    EXPECT_NE(identify_disc(folder.path / "a.cue").cut, "");
}

TEST(DiscIdentity, ExplainsWhyAFileIsntADisc) {
    const TempFolder folder;
    const DiscIdentity junk = identify_disc(folder.write("a.bin", std::string(40000, 'x')), "SCES-00001", 0, true, true);
    EXPECT_TRUE(junk.opened && !junk.iso_found && !junk.crc_computed);
    EXPECT_EQ(junk.region, "PAL");
    EXPECT_EQ(junk.message, "No ISO9660 CD001 header was found at the standard PS1 disc locations.");
    EXPECT_EQ(identify_disc(folder.write("a.zip", "PK\3\4....")).message.substr(0, 23), "This is a ZIP archive. ");
    EXPECT_EQ(identify_disc(folder.write("a.m3u", "disc 1.cue\n")).message.substr(0, 28), "This is a playlist of discs.");
    EXPECT_EQ(identify_disc(folder.path / "gone.bin").message, "Could not open the disc image or its CUE-referenced BIN file.");
    EXPECT_EQ(identify_disc(folder.path / "gone.cue").message.substr(0, 38), "The cue sheet \"gone.cue\" could not be ");
    const DiscIdentity lost = identify_disc(folder.write("lost.cue", "FILE \"gone.bin\" BINARY\n"));
    EXPECT_EQ(lost.message, "The cue sheet \"lost.cue\" references files that are not next to it: \"gone.bin\".");
    write_chd(small_disc(), folder.path / "a.chd");
    std::string child = read_all(folder.path / "a.chd");
    child[104] = 1; // a checksum here means that the image needs a parent
    EXPECT_EQ(identify_disc(folder.write("child.chd", child)).message,
              "Could not open or decode the CHD disc image. It depends on a parent image. Convert it to a CHD without a "
              "parent.");
    EXPECT_FALSE(identify_disc(folder.path).opened);
    EXPECT_FALSE(identify_disc("").opened);
}

TEST(DiscIdentity, NetplayExpectations) {
    DiscIdentity disc;
    disc.toc_available = disc.mounted_via_cue = true;
    disc.track_count = 12;
    disc.leadout_lba = 5000;
    disc.toc_fingerprint = "ab";
    const struct {
        NetplayDiscExpect expect;
        const char* message;
    } cases[] = {
        {{true, 12, true, 5000, "ab"}, ""},
        {{false, 3, true, 1, "x"}, "Disc has 12 track(s); netplay requires 3 (use the supported multi-track .cue dump)."},
        {{false, 0, true, 1, "x"}, "Disc lead-out LBA 5000 != required 1."},
        {{false, 0, false, 1, "AB"}, "Disc TOC fingerprint does not match this build's required dump."},
    };
    for (const auto& c : cases) {
        apply_netplay_disc_expect(disc, c.expect);
        EXPECT_EQ(disc.netplay_message, c.message);
        EXPECT_EQ(disc.netplay_ok, disc.netplay_message.empty());
    }
    disc.mounted_via_cue = false;
    apply_netplay_disc_expect(disc, {true, 0, false, 0, ""});
    EXPECT_EQ(disc.netplay_message,
              "Netplay requires the full .cue (with all track files), not a bare .bin / incomplete dump.");
}
