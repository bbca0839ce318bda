// Tests installing mods from valid and hostile archives. An archive that is refused must leave nothing behind.
#include "mods/mods_local.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

struct ModArchiveTest : testing::Test, ModsFolder {
    std::string id, version;

    bool install(const std::string& archive) {
        error.clear();
        return manager.install_archive(folder.write("a.zip", archive), &id, &version, &error);
    }
    // Counts the files and folders below the mods folder, except for the empty staging folder.
    size_t left() const {
        size_t count = 0;
        if (std::filesystem::exists(manager.root))
            for (const auto& entry : std::filesystem::recursive_directory_iterator(manager.root))
                count += entry.path().filename() != ".staging";
        return count;
    }
};

static const std::string MANIFEST = manifest_head("pack", "1.0.0") + "disc_sha256 = \"" + std::string(64, 'd') + "\"\n" +
                                    feature("f", true) + "[[overlay]]\nfeature = \"f\"\ntarget = \"disc_raw\"\n" +
                                    "offset = 0\nfile = \"data/big\"\nsha256 = \"" + sha256_text(std::string(100000, 'x')) +
                                    "\"\n";
static std::vector<ZipFile> good_files() {
    return {{"manifest.toml", MANIFEST},
            {"data/", "", false},
            {"data\\big", std::string(100000, 'x')},
            {"a/../notes", "n", false},
            {"empty", ""}};
}

TEST_F(ModArchiveTest, ValidOnesAreInstalledOnce) {
    ASSERT_TRUE(install(zip(good_files()))) << error;
    EXPECT_EQ(id + version, "pack1.0.0");
    const auto target = manager.installed_root() / "pack/1.0.0";
    EXPECT_EQ(read_all(target / "data/big"), std::string(100000, 'x'));
    EXPECT_EQ(read_all(target / "notes"), "n");
    EXPECT_TRUE(std::filesystem::exists(target / "empty"));
    EXPECT_TRUE(manager.resolve("", "", std::string(64, 'd'), false).ok); // the payload is found without another scan
    const size_t before = left();
    EXPECT_FALSE(install(zip(good_files())));
    EXPECT_EQ(error, "package version is already installed");
    EXPECT_EQ(left(), before);
}

TEST_F(ModArchiveTest, InvalidOnesLeaveNothingBehind) {
    const std::string good = zip({{"manifest.toml", MANIFEST}, {"data/big", std::string(100000, 'x')}});
    const size_t end = good.size() - 22, directory = load_le32(&good[end + 16]);
    const size_t second = directory + 46 + 13; // position after the manifest's entry
    const auto with = [&](size_t at, const std::string& bytes) { return std::string(good).replace(at, bytes.size(), bytes); };
    const auto named = [&](const std::string& name) { return zip({{"manifest.toml", MANIFEST}, {name, "x"}}); };
    const struct {
        std::string archive, message;
    } rows[] = {
        {std::string(21, 'P'), "not a ZIP archive"},
        {zip({}), "archive root does not contain manifest.toml"},
        {zip({{"top/manifest.toml", MANIFEST}}), "archive root does not contain manifest.toml"},
        {zip({{"manifest.toml/", ""}}), "archive root does not contain manifest.toml"},
        {good + std::string(65536, ' '), "ZIP end record is missing"},
        {with(end + 10, le(4097, 2)), "ZIP central directory is invalid"},
        {with(end + 16, le(0xFFFFFFFF, 4)), "ZIP central directory is invalid"},
        {with(end + 10, le(4096, 2)), "ZIP entry record is invalid"},
        {with(directory + 8, le(1, 2)), "encrypted ZIP entries are not supported"},
        {with(directory + 10, le(12, 2)), "ZIP compression method is not supported"},
        {with(second + 28, le(60000, 2)), "ZIP entry name is truncated"},
        {named("../up"), "unsafe ZIP path: ../up"},
        {named("..\\up"), "unsafe ZIP path: ../up"},
        {named("/etc/x"), "unsafe ZIP path: /etc/x"},
        {named("c:\\x"), "unsafe ZIP path: c:/x"},
        {named("a/b/.."), "unsafe ZIP path: a/b/.."},
        {named("a//"), "unsafe ZIP path: a//"},
        {with(second + 24, le(0x10000000, 4)), "expanded archive exceeds the size limit"},
        {with(second + 24, le(0x0FFF0000, 4)), "cannot inflate ZIP entry: data/big"}, // no compressed data can expand that much
        {with(second + 24, le(99999, 4)), "cannot inflate ZIP entry: data/big"},
        {with(second + 24, le(100001, 4)), "cannot inflate ZIP entry: data/big"},
        {with(second + 16, le(0, 4)), "ZIP entry checksum failed: data/big"},
        {with(second + 42, le(1, 4)), "ZIP local entry is invalid"},
        {with(second + 42, le(0xFFFFFFFF, 4)), "ZIP local entry is invalid"},
        {with(second + 20, le(0xFFFFFFFF, 4)), "ZIP entry payload is invalid"},
        {with(second + 10, le(0, 2)), "stored ZIP entry has inconsistent size"},
        {zip({{"manifest.toml", MANIFEST}, {"data", "a file"}, {"data/big", "x"}}),
         "cannot create archive parent directory: Not a directory"},
        {zip({{"manifest.toml", manifest_head("p", "1.0.0", "channel = \"developer\"\n")}}),
         "this package contains only developer-channel features, which are not available in this build"},
    };
    for (const auto& row : rows) {
        EXPECT_FALSE(install(row.archive)) << row.message;
        EXPECT_EQ(error, row.message);
        EXPECT_EQ(left(), 0u) << row.message;
    }
    EXPECT_FALSE(install(zip({{"manifest.toml", MANIFEST}}))); // the payload is missing
    EXPECT_EQ(left(), 0u);
    EXPECT_TRUE(manager.packages.empty());
    EXPECT_FALSE(std::filesystem::exists(folder.path / "up"));
}

// Installing a mod again repairs it.
TEST_F(ModArchiveTest, DamagedInstallationsCanBeRepaired) {
    const std::string archive = zip(good_files());
    const auto leftover =
        manager.root / ".staging" / ("install-" + std::to_string(crc32_compute(archive.data(), archive.size())));
    // A killed program has left this folder, and there is a folder where a file belongs.
    std::filesystem::create_directories(leftover / "data/big");
    ASSERT_TRUE(install(archive)) << error;
    const auto [id, versions] = *manager.packages.begin();
    const std::string version = versions.begin()->first;
    const auto manifest = versions.begin()->second.directory / "manifest.toml";
    EXPECT_FALSE(install(archive));
    EXPECT_EQ(error, "package version is already installed");

    const auto damage = [&] {
        std::filesystem::resize_file(manifest, 40);
        manager.scan(nullptr);
        EXPECT_TRUE(manager.packages.empty());
        EXPECT_EQ(manager.warnings.size(), 1u);
    };
    damage();
    ASSERT_TRUE(install(archive)) << error;
    EXPECT_TRUE(manager.warnings.empty());
    EXPECT_TRUE(manager.packages.contains(id));
    damage();
    EXPECT_FALSE(manager.remove_version("..", version, &error));
    EXPECT_TRUE(manager.remove_version(id, version, &error)) << error;
    EXPECT_FALSE(std::filesystem::exists(manifest.parent_path()));
    EXPECT_TRUE(manager.warnings.empty());
}

TEST(ModInflate, RequiresTheDeclaredSize) {
    const std::string text(259, 'a'), packed = deflated(text);
    std::vector<u8> out;
    const u8* data = reinterpret_cast<const u8*>(packed.data());
    EXPECT_TRUE(inflate_deflate(data, packed.size(), 259, out));
    EXPECT_EQ(std::string(out.begin(), out.end()), text);
    for (const u64 size : {u64(0), u64(258), u64(260)}) EXPECT_FALSE(inflate_deflate(data, packed.size(), size, out));
    EXPECT_FALSE(inflate_deflate(data, packed.size() - 1, 259, out));
    EXPECT_TRUE(inflate_deflate(reinterpret_cast<const u8*>("\3\0"), 2, 0, out)); // an empty stream
}
