#include "runtime/disc/cd_sector.h"
#include "runtime/disc/chd_format.h"
#include "runtime/disc/disc_identity.h"
#include "tests/disc_rig.h"

#include <algorithm>
#include <gtest/gtest.h>

using PS1::ISOReader;

static std::string from_hex(const std::string& digits) {
    std::string bytes;
    int high = -1;
    for (const char c : digits) {
        const size_t value = std::string("0123456789ABCDEF").find(c);
        if (value == std::string::npos) continue;
        if (high >= 0) bytes += static_cast<char>(high << 4 | static_cast<int>(value));
        high = high >= 0 ? -1 : static_cast<int>(value);
    }
    return bytes;
}

static std::string number(u64 value, int bytes) {
    std::string text(static_cast<size_t>(bytes), '\0');
    chd_put(reinterpret_cast<u8*>(text.data()), bytes, value);
    return text;
}

static const char* const TRACK_1 = "TRACK:1 TYPE:MODE2_RAW SUBTYPE:NONE FRAMES:1 PREGAP:0 PGTYPE:MODE1 PGSUB:RW POSTGAP:0";
static const char* const TRACK_2 = "TRACK:2 TYPE:AUDIO SUBTYPE:NONE FRAMES:6 PREGAP:2 PGTYPE:VAUDIO PGSUB:RW POSTGAP:0";

// Returns an image with 12 frames. It is put together byte by byte, so that none of our own writers is involved.
static std::string known_image() {
    const std::string header =
        from_hex("4D436F6D707248440000007C0000000563647A6C00000000000000000000000000000000000072C000000000000001A9"
                 "000000000000007C0000099000000990CCCE6624124714A6A60524B39CA6EF3997F1A72F9C32B8124117851E28B532F2"
                 "7F61A27498A6056D0000000000000000000000000000000000000000");
    const std::string hunks_and_map =
        from_hex("01001F636040024C40C8C0C100C282A360148C8251300A46C12818718061146005006360A02D0000000013EDC1810000"
                 "0000C3A0F953DFE004550100F00C6360A02D00000000171332F9FF4F68148FE2513C8A47F1281EC5A37814E3C4006360"
                 "A02D0000000000120000000001459397060100002410040301110351EC8505EEAE3913E022BB");
    return header + "CHT2" + from_hex("0100005600000000000000E2") + TRACK_1 + '\0' + "CHT2" +
           from_hex("010000530000000000000000") + TRACK_2 + '\0' + hunks_and_map;
}

TEST(Chd, ReadsAKnownImage) {
    const TempFolder folder;
    const std::string image = known_image();
    ASSERT_EQ(image.size(), 459u);
    ISOReader disc;
    ASSERT_TRUE(disc.Open(folder.write("a.chd", image).string()));
    ASSERT_EQ(disc.TrackCount(), 2);
    EXPECT_EQ(disc.GetSectorCount(), 7u);
    EXPECT_EQ(disc.TrackPregapLBA(2), 1u);
    EXPECT_EQ(disc.TrackStartLBA(2), 3u);
    EXPECT_TRUE(disc.TrackIsAudio(2));

    u8 sector[2352];
    ASSERT_TRUE(disc.ReadRawSector(0, sector)); // the reader restores the sync and parity, which aren't stored
    EXPECT_EQ(chd_crc16(sector, sizeof sector), 0xFBFB);
    ASSERT_TRUE(disc.ReadRawSector(3, sector));
    EXPECT_EQ(std::string(sector, sector + 4), "\x34\x12\xFE\xFF");
    ASSERT_TRUE(disc.ReadRawSector(6, sector));
    EXPECT_EQ(std::count(sector, sector + 2352, 0), 2352);
    EXPECT_FALSE(disc.ReadRawSector(7, sector));
}

TEST(Chd, OurWriterGivesTheSameChecksums) {
    Disc disc;
    disc.tracks = {{false, 0, 1}, {true, 2, 6}};
    disc.read = [](u32 lba, u8* sector) {
        std::fill_n(sector, 2352, u8(lba == 0 ? 0x11 : 0));
        if (lba == 0) {
            const u8 start[12] = {0, 2, 0, 2, 0, 0, 8, 0, 0, 0, 8, 0};
            std::copy_n(CD_SYNC, 12, sector);
            std::copy_n(start, 12, sector + 12);
            std::fill_n(sector + 2072, 4, u8(0));
            cd_write_parity(sector);
        }
        for (u32 i = 0; lba == 3 && i < 2352; i += 4) std::copy_n("\x34\x12\xFE\xFF", 4, sector + i);
    };
    const TempFolder folder;
    write_chd(disc, folder.path / "a.chd", {{"cdzl"}, 1});
    const std::string image = read_all(folder.path / "a.chd"), known = known_image();
    EXPECT_EQ(image.substr(32, 8), known.substr(32, 8));
    EXPECT_EQ(image.substr(56, 48), known.substr(56, 48)); // sizes and both SHA-1
    EXPECT_EQ(image.substr(124, 201), known.substr(124, 201));
}

// Returns an uncompressed image with one frame per hunk. Each frame is filled with its number plus 1.
static std::string plain_image(const std::vector<std::string>& tracks, u32 frames, const char* tag = "CHT2") {
    std::string metadata;
    for (size_t i = 0; i < tracks.size(); i++) {
        const u64 next = 124 + metadata.size() + 16 + tracks[i].size();
        metadata += std::string(tag) + number(tracks[i].size(), 4) + number(i + 1 < tracks.size() ? next : 0, 8) + tracks[i];
    }
    const u64 map = 124 + metadata.size(), first = (map + frames * 4 + 2447) / 2448;
    std::string image = "MComprHD" + number(124, 4) + number(5, 4) + number(0, 16) + number(frames * 2448, 8) + number(map, 8) +
                        number(124, 8) + number(2448, 4) + number(2448, 4) + number(0, 60) + metadata;
    for (u32 i = 0; i < frames; i++) image += number(first + i, 4);
    image.resize(first * 2448);
    for (u32 i = 0; i < frames; i++) image += std::string(2448, static_cast<char>(i + 1));
    return image;
}

TEST(Chd, TrackTables) {
    const std::string data = "TRACK:1 TYPE:MODE2_RAW SUBTYPE:NONE FRAMES:5", gaps = " PGTYPE:AUDIO PGSUB:RW";
    const struct {
        std::string second;
        // The number of sectors, and the addresses of track 2's pregap and start. A disc with a count of 0 can't be opened.
        u32 count, pregap, start;
    } cases[] = {
        {"TRACK:2 TYPE:AUDIO SUBTYPE:NONE FRAMES:4 PREGAP:0" + gaps + " POSTGAP:0", 9, 5, 5},
        {"TRACK:2 TYPE:AUDIO SUBTYPE:NONE FRAMES:4 PREGAP:3" + gaps + " POSTGAP:2", 14, 5, 8},
        {"TRACK:2 TYPE:AUDIO SUBTYPE:NONE FRAMES:4 PREGAP:3 PGTYPE:vaudio PGSUB:RW POSTGAP:0", 9, 5, 8},
        {"TRACK:3 TYPE:AUDIO SUBTYPE:NONE FRAMES:4 PREGAP:0" + gaps + " POSTGAP:0", 0, 0, 0},
        {"TRACK:2 TYPE:RADIO SUBTYPE:NONE FRAMES:4 PREGAP:0" + gaps + " POSTGAP:0", 0, 0, 0},
        {"TRACK:2 TYPE:AUDIO SUBTYPE:NONE FRAMES:0 PREGAP:0" + gaps + " POSTGAP:0", 0, 0, 0},
        {"TRACK:2 TYPE:AUDIO SUBTYPE:NONE FRAMES:5 PREGAP:0" + gaps + " POSTGAP:0", 0, 0, 0}, // more frames than the image has
        {"TRACK:2 TYPE:AUDIO SUBTYPE:NONE FRAMES:4 PREGAP:999999999" + gaps + " POSTGAP:0", 0, 0, 0},
        {"TRACK:2 TYPE:AUDIO SUBTYPE:NONE FRAMES:4", 0, 0, 0},
        {"", 0, 0, 0},
    };
    const TempFolder folder;
    for (const auto& c : cases) {
        ISOReader disc;
        const auto path = folder.write("a.chd", plain_image({data + " PREGAP:0" + gaps + " POSTGAP:0", c.second}, 12));
        EXPECT_EQ(disc.Open(path.string()), c.count > 0) << c.second;
        EXPECT_EQ(disc.GetSectorCount(), c.count) << c.second;
        EXPECT_EQ(disc.TrackPregapLBA(2), c.pregap) << c.second;
        EXPECT_EQ(disc.TrackStartLBA(2), c.start) << c.second;
        u8 sector[2352];
        if (c.count == 0) continue;
        EXPECT_TRUE(disc.ReadRawSector(c.start, sector)) << c.second;
        // Track 2 begins at frame 8. A pregap that isn't stored takes no frames.
        EXPECT_EQ(sector[0], c.count == 9 ? 9 + c.start - c.pregap : 9) << c.second;
    }

    // Addresses start after the first track's pregap.
    for (const bool is_stored : {false, true}) {
        const std::string pregap = " PREGAP:3 PGTYPE:" + std::string(is_stored ? "V" : "") + "MODE2_RAW PGSUB:RW POSTGAP:0";
        ISOReader disc;
        ASSERT_TRUE(disc.Open(folder.write("a.chd", plain_image({data + pregap, cases[0].second}, 12)).string()));
        EXPECT_EQ(disc.GetSectorCount(), is_stored ? 6u : 9u);
        EXPECT_EQ(disc.TrackStartLBA(1), 0u);
        EXPECT_EQ(disc.TrackPregapLBA(2), is_stored ? 2u : 5u);
        u8 sector[2352];
        EXPECT_TRUE(disc.ReadRawSector(0, sector));
        EXPECT_EQ(sector[0], is_stored ? 4 : 1);
        EXPECT_TRUE(disc.ReadRawSector(disc.TrackStartLBA(2), sector));
        EXPECT_EQ(sector[0], 9);
    }
    ISOReader old_table;
    ASSERT_TRUE(old_table.Open(folder.write("a.chd", plain_image({data}, 8, "CHTR")).string()));
    EXPECT_EQ(old_table.GetSectorCount(), 5u);
    EXPECT_FALSE(old_table.Open(folder.write("a.chd", plain_image({}, 8)).string()));
}

TEST(Chd, TracksMayStoreOnlyPartOfTheirSectors) {
    const struct {
        const char* type;
        bool has_raw;
    } cases[] = {{"MODE1", false}, {"MODE2_FORM1", false}, {"MODE2", true}, {"MODE2_FORM_MIX", true}, {"MODE1_RAW", true}};
    const TempFolder folder;
    for (const auto& c : cases) {
        const std::string track = "TRACK:1 TYPE:" + std::string(c.type) + " SUBTYPE:NONE FRAMES:1";
        std::string image = plain_image({track}, 4, "CHTR");
        const size_t frame = image.size() - 4 * 2448, user = c.has_raw ? (c.type == std::string("MODE1_RAW") ? 16 : 8) : 0;
        image.replace(frame + user, 4, "user");
        ISOReader disc;
        ASSERT_TRUE(disc.Open(folder.write("a.chd", image).string())) << c.type;
        u8 sector[2352] = {};
        EXPECT_TRUE(disc.ReadSector(0, sector));
        EXPECT_EQ(std::string(sector, sector + 4), "user") << c.type;
        EXPECT_EQ(disc.ReadRawSector(0, sector), c.has_raw) << c.type;
    }
}

TEST(Chd, ASectorsOwnModeOverridesTheTracks) {
    std::string image = plain_image({"TRACK:1 TYPE:MODE1_RAW SUBTYPE:NONE FRAMES:1"}, 4, "CHTR");
    const size_t frame = image.size() - 4 * 2448;
    image[frame + 15] = 2;
    image.replace(frame + 24, 4, "user");
    const TempFolder folder;
    ISOReader disc;
    ASSERT_TRUE(disc.Open(folder.write("a.chd", image).string()));
    u8 sector[2048] = {};
    EXPECT_TRUE(disc.ReadSector(0, sector));
    EXPECT_EQ(std::string(sector, sector + 4), "user");
}

TEST(Chd, ImagesThatCantBeOpened) {
    const std::string good = known_image();
    const struct {
        const char* what;
        size_t at;
        std::string bytes;
    } cases[] = {
        {"no CHD", 0, "X"},
        {"version 4", 12, number(4, 4)},
        {"unknown codec", 16, "what"},
        {"no logical size", 32, number(0, 8)},
        {"4 GiB", 32, number(u64(4) << 30, 8)},
        {"map outside", 40, number(459, 8)},
        {"map offset that wraps", 40, number(~u64(0) - 3, 8)},
        {"metadata outside", 48, number(455, 8)},
        {"metadata in circles", 234, number(124, 8)},
        {"hunk size 0", 56, number(0, 4)},
        {"odd hunk size", 56, number(2449, 4)},
        {"huge hunk", 56, number(u64(2448) << 20, 4)},
        {"parent needed", 104, "x"},
        {"map longer than the file", 425, number(0xFFFFFFFF, 4)},
        {"wrong checksum of the map", 435, "x"},
        {"impossible code tree", 441, "\xFF"},
    };
    const TempFolder folder;
    for (const auto& c : cases) {
        std::string image = good;
        image.replace(c.at, c.bytes.size(), c.bytes);
        ISOReader disc;
        EXPECT_FALSE(disc.Open(folder.write("a.chd", image).string())) << c.what;
    }
    const auto message = [&](const std::string& image) {
        return PSXTovelV4::identify_disc(folder.write("a.chd", image)).message;
    };
    const std::string failed = "Could not open or decode the CHD disc image.";
    EXPECT_EQ(message(good.substr(0, 430)), failed);
    const std::string old = message(good.substr(0, 12) + number(4, 4) + good.substr(16));
    EXPECT_TRUE(old.starts_with(failed)) << old; // our own reader only supports version 5, and adds a hint
}

TEST(Chd, ADamagedHunkAffectsOnlyItsOwnSectors) {
    const TempFolder folder;
    Disc source;
    source.tracks = {{true, 0, 64}};
    source.read = [](u32 lba, u8* sector) {
        for (u32 i = 0; i < 2352; i++) sector[i] = static_cast<u8>(i % 4 == 1 ? lba : i / 100);
    };
    for (const char* codec : {"cdzl", "cdlz", "cdfl", "cdzs"}) {
        write_chd(source, folder.path / "a.chd", {{codec}, 8});
        std::string image = read_all(folder.path / "a.chd");
        constexpr size_t first_hunk = 223; // after the header and the track table
        for (size_t i = 20; i < 30; i++) image[first_hunk + i] ^= 0x55;
        ISOReader disc;
        ASSERT_TRUE(disc.Open(folder.write("b.chd", image).string())) << codec;
        for (int round = 0; round < 2; round++) {
            for (u32 lba = 0; lba < 64; lba++) {
                u8 sector[2352], expected[2352];
                source.read(lba, expected);
                EXPECT_EQ(disc.ReadRawSector(lba, sector), lba >= 8) << codec << lba;
                if (lba >= 8) {
                    EXPECT_TRUE(std::equal(sector, sector + 2352, expected)) << codec << lba;
                }
            }
        }
    }
}
