// Tests where the program looks for its BIOS and disc, and which of them it chooses.
#include "common/crc32.h"
#include "common/file_hash.h"
#include "config/game_config.h"
#include "config/host_paths.h"
#include "config/remembered.h"
#include "platform/files.h"
#include "runtime/media/bios_choice.h"
#include "runtime/media/disc_choice.h"
#include "runtime/window/message_boxes.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

// --- Paths ---

TEST(HostPaths, InsideAFolderBecomeRelative) {
    const TempFolder folder;
    const fs::path f = folder.path;
    const struct {
        fs::path path, relative;
    } cases[] = {{f / "a/b.cue", "a/b.cue"},
                 {f / "x/../b.cue", "b.cue"},
                 {f, "."},
                 {f.parent_path() / "b.cue", f.parent_path() / "b.cue"},
                 {"a/b.cue", "a/b.cue"},
                 {"", ""}};
    for (const auto& c : cases) EXPECT_EQ(PSXTovelV4::relative_to_folder(c.path, f), c.relative) << c.path;
}

// A cache file beside the executable. The destructor removes it.
struct Cache {
    const char* name;
    fs::path path = program_folder() / fs::path(name);
    ~Cache() { fs::remove(path); }
};

TEST(PathCache, KeepsOnePath) {
    const Cache cache = {"host_media_test.cfg"};
    const fs::path folder = program_folder();
    const struct {
        const char* content;
        fs::path path;
    } cases[] = {{"", ""},
                 {"\r\nb.cue\n", ""},
                 {"sub/a b .cue\r\r\nother\n", folder / "sub/a b .cue"},
                 {"/discs/ä.cue", "/discs/ä.cue"}};
    EXPECT_EQ(remembered_path(cache.name), "") << "without a file";
    for (const auto& c : cases) {
        std::ofstream(cache.path, std::ios::binary) << c.content;
        EXPECT_EQ(remembered_path(cache.name), c.path);
        remember_paths(cache.name, {c.path});
        EXPECT_EQ(remembered_path(cache.name), c.path) << "written and read again";
    }
    remember_paths(cache.name, {folder / "sub/a.cue"});
    EXPECT_EQ(read_all(cache.path), "sub/a.cue\n") << "both can move together";
}

TEST(FileHash, CoversTheWholeFile) {
    const TempFolder folder;
    for (const size_t size : {size_t(0), size_t(1) << 20, (size_t(3) << 20) + 5}) {
        const std::vector<u8> bytes = noise(size, 1);
        u8 wanted[32], digest[32];
        psx_sha256_compute(bytes.data(), size, wanted);
        EXPECT_EQ(psx_sha256_file(folder.write("file", {bytes.begin(), bytes.end()}), digest), FILE_HASH_OK);
        EXPECT_EQ(memcmp(digest, wanted, 32), 0) << size;
    }
    u8 untouched[32];
    EXPECT_EQ(psx_sha256_file(folder.path / "missing", untouched), FILE_HASH_NOT_OPENED);
    EXPECT_NE(psx_sha256_file(folder.path, untouched), FILE_HASH_OK);
    EXPECT_NE(psx_sha256_file("/dev/zero", untouched), FILE_HASH_OK); // this file never ends
}

// --- BIOS images ---

// Returns random bytes with the requested CRC. The last four bytes are computed backward from it.
std::vector<u8> image_with_crc(u32 wanted, size_t size) {
    std::vector<u8> image = noise(size, wanted);
    const u32 before = crc32_update(0xFFFFFFFF, image.data(), size - 4);
    u32 state = ~wanted;
    for (int bit = 0; bit < 32; bit++) state = state & 0x80000000 ? (state ^ 0xEDB88320) << 1 | 1 : state << 1;
    for (int i = 0; i < 4; i++) image[size - 4 + size_t(i)] = u8((state ^ before) >> 8 * i);
    return image;
}

struct BiosFolder : TempFolder {
    void write_image(const std::string& name, u32 crc, size_t size = 524288) const {
        const std::vector<u8> image = image_with_crc(crc, size);
        write(name, {image.begin(), image.end()});
    }
};

TEST(Bios, IsKnownBySizeAndChecksum) {
    register_known_bios_images();
    const BiosFolder folder;
    const struct {
        const char* name;
        u32 crc;
        size_t size;
        const PsxBiosBackend* backend;
    } cases[] = {{"right", 0x37157331, 524288, psx_bios_find("SCPH-1001")},
                 {"other crc", 0x37157332, 524288, nullptr},
                 {"other size", 0x37157331, 524292, nullptr}};
    for (const auto& c : cases) {
        folder.write_image(c.name, c.crc, c.size);
        u32 crc = 0;
        u64 size = 0;
        EXPECT_EQ(bios_backend_for_file(folder.path / c.name, &crc, &size), c.backend) << c.name;
        EXPECT_EQ(crc, c.crc);
        EXPECT_EQ(size, c.size);
    }
    folder.write("empty", "");
    for (const char* name : {"empty", "missing", "", "/dev/zero"})
        EXPECT_EQ(bios_backend_for_file(folder.path / name), nullptr) << name;
}

TEST(Bios, IsFoundByItsModel) {
    const BiosFolder folder;
    folder.write("bios/openbios.bin", "x");
    folder.write("dumps/SCPH-1001.ROM", "x");
    folder.write("dumps/SCPH-1001 (v2).bin", "x");
    const fs::path f = folder.path;
    const struct {
        fs::path asked, found;
    } cases[] = {{"bios/OpenBIOS.BIN", "bios/openbios.bin"},
                 {"OpenBIOS.BIN", "bios/openbios.bin"},
                 {"dumps/1001.bin", "dumps/SCPH-1001.ROM"},
                 {"dumps/scph1001.bin", "dumps/scph1001.bin"},
                 {"none/1001.bin", "none/1001.bin"}};
    for (const auto& c : cases) EXPECT_EQ(resolve_bios_rom(f / c.asked), f / c.found) << c.asked;
}

// If the player's image can't be used, titles that allow it run on our own BIOS.
TEST(Bios, ThePlayersImageIsUsedIfItFits) {
    host_messages_set_unattended(true);
    register_known_bios_images();
    const BiosFolder folder;
    folder.write_image("good.bin", 0x37157331);
    folder.write_image("bad.bin", 0x12345678);
    const std::string good = folder.path / "good.bin", bad = folder.path / "bad.bin";
    const Cache remembered = {"bios.cfg"};
    g_own_bios_allowed = false;
    EXPECT_EQ(resolve_bios_for_runtime(good, nullptr, true), good);
    EXPECT_STREQ(psx_bios_image.image_id, "SCPH-1001");
    EXPECT_EQ(resolve_bios_for_runtime(bad, nullptr, true), "");
    EXPECT_EQ(resolve_bios_for_runtime(good, nullptr, false), "") << "nobody chose it";
    remember_paths(remembered.name, {good});
    EXPECT_EQ(resolve_bios_for_runtime("", nullptr, false), good) << "remembered";
}

// --- Discs ---

TEST(Disc, IsTheRequestedOneOrNone) {
    host_messages_set_unattended(true);
    const TempFolder folder;
    const fs::path own = folder.path / "own.cue", last = folder.path / "last.cue", missing = folder.path / "missing.cue";
    write_cue(small_disc(), own);
    write_cue(small_disc(), last);
    const fs::path text = folder.write("text.iso", std::string(100000, 'x'));
    const struct {
        fs::path configured, named, chosen;
    } cases[] = {
        {own, "", own},     {own, last, last}, {own, folder.path / "last.bin", last}, // uses the cue sheet of a named track
        {own, missing, ""},                                                           // no other disc replaces a missing one
        {missing, "", ""},  {"", "", ""},      {text, "", text}};                     // the last one is used after a warning
    for (const auto& c : cases)
        EXPECT_EQ(resolve_disc_for_runtime(c.configured, c.named, {}, nullptr), c.chosen) << c.configured << c.named;
}

TEST(Disc, MustBeTheExpectedGame) {
    const TempFolder folder;
    write_iso(small_disc(), folder.path / "disc.iso");
    const struct {
        const char *file, *id;
        bool found, matches;
    } cases[] = {{"disc.iso", "", true, true},
                 {"disc.iso", "SLUS-12345", true, true},
                 {"disc.iso", "sles-54321", true, false},
                 {"none.iso", "SLUS-12345", false, false}};
    for (const auto& c : cases) {
        PSXTovelV4::GameConfig title;
        title.id = c.id;
        const DiscImageCheck check = validate_disc_image(folder.path / c.file, title);
        EXPECT_EQ(check.found, c.found) << c.id;
        EXPECT_EQ(check.id_matches, c.matches) << c.id;
        EXPECT_EQ(check.message.empty(), c.matches) << check.message;
    }
}

} // namespace
