// Tests the disc as mods change it. The drive and plugins read the changed disc, and parts of it can be kept in memory.
#include "config/game_config.h"
#include "runtime/disc/iso.h"
#include "runtime/include/plugin_resident.h"
#include "runtime/mods/disc_content.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/resident.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

namespace {

const char FILE_NAME[] = "DATA/NOISE.BIN";

struct ModDiscTest : testing::Test, ModsFolder {
    std::string image = folder.path / "disc.cue";
    std::vector<u8> stock = noise(5000, 1);
    u32 sector = 0;

    ModDiscTest() {
        write_cue(small_disc(), image);
        PS1::ISOReader disc;
        PS1::ISOFileEntry entry;
        if (disc.Open(image) && disc.FindFile(FILE_NAME, entry)) sector = entry.lba;
        mod_clear_plugins_for_tests();
    }
    ~ModDiscTest() override {
        mod_runtime_initialize(folder.path / "none", "", 0, {}, nullptr);
        mod_runtime_enable_disc_patches();
    }
    std::string digest() const {
        std::string text;
        measured_disc_digest(image, text, nullptr);
        return text;
    }
    std::string patch(const char* target, u64 offset, const std::string& expected, const std::string& replace) const {
        return "[[patch]]\nfeature = \"f\"\ntarget = \"" + std::string(target) + "\"\noffset = " + std::to_string(offset) +
               "\nexpected = \"" + expected + "\"\nreplace = \"" + replace + "\"\n";
    }
    void start(const std::string& rules) {
        add("p", "format_version = 11\nid = \"p\"\nversion = \"1.0.0\"\nname = \"p\"\n[[target]]\ngame_id = \"*\"\n"
                 "disc_sha256 = \"" +
                     digest() + "\"\n" + feature("f", true) + rules);
        ASSERT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error;
        ASSERT_TRUE(mod_runtime_commit(image, &error, true)) << error;
        mod_runtime_activate_plugins();
        mod_runtime_enable_disc_patches();
    }
    std::vector<u8> read_changed() const {
        u32 size = 0;
        if (!psx_mod_read_disc_file(FILE_NAME, nullptr, 0, &size)) return {};
        std::vector<u8> bytes(size);
        return psx_mod_read_disc_file(FILE_NAME, bytes.data(), size, &size) ? bytes : std::vector<u8>();
    }
};

TEST_F(ModDiscTest, ShowsPatchesAndOverlaysToDriveAndPlugins) {
    folder.write("mods/installed/p/1.0.0/over", "0123456789");
    start(patch("disc_user", u64(sector) * 2048 + 10, hex_text({&stock[10], 2}),
                "aabb") + // the overlay below crosses the end of a sector
          "[[overlay]]\nfeature = \"f\"\ntarget = \"disc_user\"\noffset = " +
          std::to_string(u64(sector) * 2048 + 2044) + "\nfile = \"over\"\nsha256 = \"" + sha256_text("0123456789") + "\"\n");
    std::vector<u8> expected = stock;
    expected[10] = 0xAA, expected[11] = 0xBB;
    std::copy_n("0123456789", 10, &expected[2044]);
    EXPECT_EQ(read_changed(), expected);

    const IsoHandle disc = iso_open(image.c_str());
    u8 data[2352];
    ASSERT_TRUE(iso_read_sector(disc, sector, data, sizeof data));
    EXPECT_TRUE(std::equal(data, data + 2048, expected.begin()));
    ASSERT_TRUE(iso_read_raw_sector(disc, sector, data, sizeof data));
    EXPECT_TRUE(std::equal(data + 24, data + 24 + 2048, expected.begin()));
    iso_close(disc);

    u32 at, size;
    EXPECT_TRUE(psx_mod_disc_file_extent("\\data//noise.bin", &at, &size));
    EXPECT_EQ(at, sector);
    EXPECT_FALSE(psx_mod_disc_file_extent("DATA/NOISE.BIN/MORE", &at, &size));
    EXPECT_FALSE(psx_mod_disc_file_extent("DATA", &at, &size)) << "a folder";
}

TEST_F(ModDiscTest, TheTitlesOtherDiscsAreUnchanged) {
    static int s_in_drive;
    start(patch("disc_user", u64(sector) * 2048, hex_text({&stock[0], 1}), "11"));
    s_in_drive = 1;
    mod_runtime_set_mounted_disc_resolver(nullptr, [] { return s_in_drive; });
    mod_runtime_enable_disc_patches();
    const IsoHandle disc = iso_open(image.c_str());
    for (const int number : {1, 2, 1}) {
        s_in_drive = number;
        u8 data[2048];
        ASSERT_TRUE(iso_read_sector(disc, sector, data, sizeof data));
        EXPECT_EQ(data[0], number == 1 ? 0x11 : stock[0]) << number;
        EXPECT_EQ(read_changed()[0], data[0]) << number;
    }
    iso_close(disc);
}

TEST_F(ModDiscTest, ModsForAnotherDiscOfTheTitleAreLeftOut) {
    const std::string second = folder.path / "second.cue";
    write_cue(small_disc(9000), second);
    GameConfig title;
    title.config_path = "game.toml";
    title.id = "SLUS-12345";
    const std::vector<u8> longer = noise(9000, 1);
    const auto add_mod = [&](const std::string& id, const std::string& target, u64 offset, const std::string& expected) {
        add(id, "format_version = 11\nid = \"" + id + "\"\nversion = \"1.0.0\"\nname = \"" + id +
                    "\"\n[[target]]\ngame_id = \"SLUS-12345\"\n" + target + feature("f", true) +
                    patch("disc_user", u64(sector) * 2048 + offset, expected, "aabb"));
    };
    const auto for_second = [&](const std::string& target) { add_mod("by-bytes", target, 8000, hex_text({&longer[8000], 2})); };
    const auto commit = [&](const std::string& disc) {
        EXPECT_TRUE(mod_runtime_initialize(folder.path / "mods", title.id, 0, {}, &error)) << error;
        EXPECT_TRUE(mod_runtime_set_game(title, disc, &error)) << error;
        return mod_runtime_commit(disc, &error, true) ? int(mods().plan.writes.size()) : -1;
    };
    for_second("");
    title.discs = {image};
    EXPECT_EQ(commit(image), -1) << "an outdated mod, for a title with one disc";
    title.discs = {image, second};
    EXPECT_EQ(commit(image), 0) << error;
    EXPECT_EQ(commit(second), 1) << error;
    std::string digest;
    ASSERT_TRUE(measured_disc_digest(second, digest, &error));
    for_second("disc_sha256 = \"" + digest + "\"\n");
    EXPECT_EQ(commit(image), 0) << error;
    EXPECT_EQ(commit(second), 1) << error;

    // Two mods change the same place, each on its own disc. The file on the first disc has already ended there.
    add_mod("by-bytes", "", 5500, hex_text({&longer[5500], 2}));
    add_mod("for-first", "", 5500, "0000");
    for (const auto& [disc, expected] : {std::pair(image, "for-first"), std::pair(second, "by-bytes")}) {
        ASSERT_EQ(commit(disc), 1) << error;
        EXPECT_EQ(mods().plan.writes[0].package, expected);
        EXPECT_TRUE(psx_mod_feature_enable("for-first", "f", 1));
        EXPECT_TRUE(mods().diagnostics.empty()) << "the launcher shows no conflict, either";
    }
}

TEST_F(ModDiscTest, ModsForAnotherRevisionAreReportedAtOnce) {
    add("p",
        manifest_head("p") + feature("f", true) + patch("disc_user", u64(sector) * 2048 + 5, hex_text({&stock[6], 1}), "22"));
    ASSERT_NE(stock[5], stock[6]);
    ASSERT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error;
    EXPECT_FALSE(mod_runtime_commit(image, &error, true));
    EXPECT_EQ(error, "p/f: made for another revision of the disc (sector " + std::to_string(sector) + " differs)");
}

TEST_F(ModDiscTest, AnUnexpectedByteLeavesTheDiscAsItIs) {
    start(patch("disc_user", u64(sector) * 2048, hex_text({&stock[0], 1}), "11") +
          patch("disc_user", u64(sector) * 2048 + 5, hex_text({&stock[5], 1}), "22"));
    std::fstream bin(folder.path / "disc.bin", std::ios::in | std::ios::out | std::ios::binary);
    bin.seekp(sector * 2352 + 24 + 5).put(char(++stock[5])); // the byte has changed since the disc was checked
    bin.close();
    EXPECT_EQ(read_changed(), std::vector<u8>());
    const IsoHandle disc = iso_open(image.c_str());
    u8 data[2048];
    ASSERT_TRUE(iso_read_sector(disc, sector, data, sizeof data));
    EXPECT_TRUE(std::equal(data, data + 2048, stock.begin()));
    iso_close(disc);
}

TEST_F(ModDiscTest, PluginsAddSectorsAndReplaceAudio) {
    static u32 s_first, s_starts[2], s_counts[2];
    std::string sectors(2 * 2336, 'x'), audio(2 * 2352, 'y');
    for (const size_t at : {0, 2336}) sectors.replace(at, 8, std::string("\0\0\x08\0\0\0\x08\0", 8));
    const auto verified = [&](const char* id, const std::string& data) {
        folder.write(id, data);
        return "[[resource]]\nfeature = \"f\"\nid = \"" + std::string(id) +
               "\"\nlabel = \"R\"\nsize = " + std::to_string(data.size()) + "\nsha256 = \"" + sha256_text(data) + "\"\n";
    };
    mod_register_activation_plugin("a", [] {
        const PsxModCddaTrackSpec rows[] = {{"audio", 0, 2, 0}, {nullptr, 0, 0, 2}};
        const PsxModCddaTrackSpec wrong[] = {{"audio", 0, 1, 0}, {"audio", 0, 3, 0}};
        EXPECT_TRUE(psx_mod_append_disc_extent("sectors", 0, 2, &s_first));
        EXPECT_FALSE(psx_mod_append_disc_extent("sectors", 0, 3, &s_first));
        EXPECT_FALSE(psx_mod_append_cdda_tracks(wrong, 2, s_starts, s_counts));
        EXPECT_TRUE(psx_mod_append_cdda_tracks(rows, 2, s_starts, s_counts));
        EXPECT_TRUE(psx_mod_append_disc_extent("sectors", 2336, 1, &s_first));
    });
    const std::string rules = verified("sectors", sectors) + verified("audio", audio);
    add("p", "format_version = 11\nid = \"p\"\nversion = \"1.0.0\"\nname = \"p\"\n[[target]]\ngame_id = \"*\"\n" +
                 feature("f", true) + rules + "[[plugin]]\nfeature = \"f\"\nid = \"a\"\n");
    scan();
    ASSERT_TRUE(manager.set_feature_resource_path("p", "f", "sectors", folder.path / "sectors", &error)) << error;
    ASSERT_TRUE(manager.set_feature_resource_path("p", "f", "audio", folder.path / "audio", &error)) << error;
    ASSERT_TRUE(manager.save_state(&error)) << error;
    ASSERT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error;
    ASSERT_TRUE(mod_runtime_commit(image, &error, true)) << error;
    mod_runtime_activate_plugins();
    mod_runtime_enable_disc_patches();

    PS1::ISOReader plain;
    ASSERT_TRUE(plain.Open(image));
    EXPECT_EQ(s_first, plain.GetSectorCount() + 2);
    EXPECT_EQ(s_starts[0], 150u);
    EXPECT_EQ(s_starts[1], 152u);
    const IsoHandle disc = iso_open(image.c_str());
    EXPECT_EQ(iso_sector_count(disc), plain.GetSectorCount() + 3);
    u8 data[2352];
    ASSERT_TRUE(iso_read_sector(disc, s_first, data, sizeof data));
    EXPECT_EQ(data[2047], 'x');
    EXPECT_EQ(iso_cdda_track_count(disc), 3);
    iso_close(disc);
}

// --- A disc made from the player's ---

struct DerivedDiscTest : ModDiscTest {
    // The fake decoder copies the patch to its output, and counts its runs.
    DerivedDiscTest() {
        const std::filesystem::path decoder =
            folder.write("decoder", "#!/bin/sh\ncp \"$6\" \"$7\"\necho >> " + (folder.path / "runs").string() + "\n");
        std::filesystem::permissions(decoder, std::filesystem::perms::owner_all);
        setenv("PSXTOVEL_XDELTA3", decoder.c_str(), 1);
    }
    ~DerivedDiscTest() override { unsetenv("PSXTOVEL_XDELTA3"); }
    bool commit(const std::string& bytes, const std::string& disc, int option) {
        folder.write("mods/installed/big/1.0.0/delta", bytes);
        add("big", manifest_head("big") + "[[derived_disc]]\npatch = \"delta\"\npatch_sha256 = \"" + sha256_text(bytes) +
                       "\"\noutput_size = " + std::to_string(bytes.size()) + "\noutput_sha256 = \"" + sha256_text(bytes) +
                       "\"\n");
        add("other", manifest_head("other") + feature("f", true) + integer_option("f", "n", 0, 9, option));
        EXPECT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error;
        EXPECT_TRUE(mods().change_catalog().set_enabled("big", true, &error)) << error;
        return mod_runtime_commit(disc, &error, true);
    }
    static std::string image_data() { return read_all(mod_runtime_effective_disc_path().replace_extension(".bin")); }
};

TEST_F(DerivedDiscTest, AreBuiltOnceForEachDiscAndDontFillTheFolder) {
    const auto runs = [&] { return read_all(folder.path / "runs").size(); };
    EXPECT_TRUE(commit("one", image, 1)) << error;
    EXPECT_EQ(image_data(), "one");
    EXPECT_TRUE(commit("one", image, 2)) << error;
    EXPECT_EQ(runs(), 1u) << "another mod's option makes no other disc";
    EXPECT_TRUE(commit("one", folder.write("second.iso", std::string(2048, 'x')), 2)) << error;
    EXPECT_EQ(runs(), 2u) << "another disc does";
    folder.write("mods/cache/" + sha256_text("x") + ".tmp.99999999", "half a disc of a program that was killed");
    EXPECT_TRUE(commit("two", image, 2)) << error;
    const std::filesystem::directory_iterator images(folder.path / "mods/cache");
    EXPECT_EQ(std::distance(begin(images), end(images)), 4) << "two, and sheet and music of the one with several tracks";
    EXPECT_EQ(image_data(), "two");
    const std::filesystem::path compressed = folder.path / "disc.chd";
    write_chd(small_disc(), compressed);
    EXPECT_FALSE(commit("two", compressed, 2)) << "also when the image is there already";
    EXPECT_NE(error.find("compressed image"), std::string::npos) << error;
    folder.write("decoder",
                 "#!/bin/sh\nexec head -c 1000000 /dev/zero > \"$7\"\n"); // unpacks to more data than the patch should
    EXPECT_FALSE(commit("four", image, 2));
    EXPECT_EQ(error, "big: derived disc has the wrong output size");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path / "mods/cache"), {}), 4);
}

TEST_F(DerivedDiscTest, KeepTheMusic) {
    // The delta can rebuild a file's data part, the whole file, or a file without music.
    enum { OF_THE_DATA, OF_ALL, OF_ITS_OWN };
    for (const int file : {OF_THE_DATA, OF_ALL, OF_ITS_OWN}) {
        const bool one_file = file != OF_ITS_OWN;
        const std::filesystem::path stock = folder.path / (one_file ? "one/disc.cue" : "more/disc.cue");
        std::filesystem::create_directories(stock.parent_path());
        write_cue(small_disc(), stock, !one_file);
        PS1::ISOReader before, after;
        ASSERT_TRUE(before.Open(stock));
        std::string bytes = read_all(before.GetBinPath());
        if (file == OF_THE_DATA) bytes.resize(2352 * before.TrackPregapLBA(2));
        bytes.insert(2352 * (before.TrackPregapLBA(2) - 1), 2352, 'x'); // the data has grown
        ASSERT_TRUE(commit(bytes, stock, 1)) << error;
        ASSERT_TRUE(after.Open(mod_runtime_effective_disc_path()));
        ASSERT_EQ(after.TrackCount(), 3);
        EXPECT_EQ(after.GetSectorCount(), before.GetSectorCount() + 1);
        for (const int track : {2, 3}) EXPECT_EQ(track_digest(after, track), track_digest(before, track)) << file << track;
    }
}

// --- In memory ---

int derive(PSXResidentSink* sink, void*) {
    u32 size;
    const u8* file = psx_resident_file(psx_resident_source(sink), 0, &size, nullptr);
    const u8 key[16] = {1};
    return psx_resident_emit(sink, file, size, 7, 8, key) && psx_resident_emit(sink, file, size, 9, 10, key);
}

TEST_F(ModDiscTest, PacksAreBuiltOnceAndReused) {
    setenv("PSX_RESIDENT_CACHE", (folder.path / "packs").c_str(), 1);
    for (int i = 0; i < 5; i++) folder.write("packs/photos" + std::to_string(i) + ".pack", "mine");
    start(patch("disc_user", u64(sector) * 2048 + 10, hex_text({&stock[10], 1}), "aa"));
    const PSXResidentFile files[] = {{FILE_NAME, 0}, {"SYSTEM.CNF", 1}};
    PSXResidentSpec spec = {};
    spec.struct_size = sizeof spec;
    spec.title = "test", spec.format = "1";
    spec.files = files, spec.file_count = 2;
    spec.derive = derive;
    for (const char* state : {"prepared", "verified", "prepared"}) {
        const std::unique_ptr<PSXResidentPack, decltype(&psx_resident_release)> pack(psx_resident_prepare(&spec),
                                                                                     psx_resident_release);
        ASSERT_NE(pack, nullptr) << psx_resident_status_json();
        EXPECT_NE(psx_resident_status_json().find("\"state\":\"" + std::string(state) + "\""), std::string::npos);
        EXPECT_EQ(psx_resident_modified_files(pack.get()), 1u);
        u32 size, rounded, file;
        EXPECT_EQ(psx_resident_file(pack.get(), 0, &size, &rounded)[10], 0xAA);
        EXPECT_EQ(size, 5000u);
        EXPECT_EQ(rounded, 6144u);
        EXPECT_EQ(psx_resident_find_lba(pack.get(), sector + 2, 2048, &file),
                  psx_resident_file(pack.get(), 0, nullptr, nullptr) + 4096);
        EXPECT_EQ(psx_resident_find_lba(pack.get(), sector + 2, 2049, &file), nullptr);
        u32 first, second;
        ASSERT_NE(psx_resident_derived(pack.get(), 0, &first, &second, nullptr, &size), nullptr);
        EXPECT_EQ(second, 8u);
        const u8* copy = psx_resident_derived(pack.get(), 1, nullptr, nullptr, nullptr, &size);
        ASSERT_NE(copy, nullptr);
        EXPECT_TRUE(std::equal(copy, copy + size, psx_resident_file(pack.get(), 0, nullptr, nullptr)));
        for (const auto& entry : std::filesystem::directory_iterator(folder.path / "packs"))
            // Damages a copy, which then has to be rebuilt.
            if (!strcmp(state, "verified") && entry.path().stem().string().size() == 64) {
                std::string bytes = read_all(entry.path());
                bytes.back()++;
                std::ofstream(entry.path(), std::ios::binary) << bytes;
            }
    }
    for (int i = 0; i < 5; i++) EXPECT_EQ(read_all(folder.path / ("packs/photos" + std::to_string(i) + ".pack")), "mine");
    const PSXResidentFile changed[] = {{FILE_NAME, 1}};
    spec.files = changed, spec.file_count = 1;
    EXPECT_EQ(psx_resident_prepare(&spec), nullptr);
    EXPECT_NE(psx_resident_status_json().find("differs from the original disc"), std::string::npos);
}

} // namespace
