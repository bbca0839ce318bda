// Tests files that features need: their paths, the preparers that make them, and media that are checked by size and digest.
#include "mods/mods_local.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

using Errors = std::vector<std::string>;

static std::string resource(const std::string& id, const std::string& more = "") {
    return "[[resource]]\nfeature = \"f\"\nid = \"" + id + "\"\nlabel = \"The " + id + "\"\n" + more + "\n";
}
static std::string verified(const std::string& data) {
    return "size = " + std::to_string(data.size()) + "\nsha256 = \"" + sha256_text(data) + "\"\n";
}

struct ModResourcesTest : testing::Test, ModsFolder {};

// --- Paths ---

TEST_F(ModResourcesTest, AChosenPathOverridesTheDefault) {
    const auto package = add("p", manifest_head("p") + feature("f", true) + resource("own", "default = \"file\"") +
                                      resource("link", "default = \"out\"") + resource("pack", "format = \"folder\""));
    folder.write("mods/installed/p/1.0.0/file", "");
    std::filesystem::create_symlink(folder.write("secret", ""), package / "out");
    scan();
    ASSERT_EQ(error, "");
    EXPECT_EQ(manager.feature_resource_path("p", "f", "own"), package / "file");
    EXPECT_EQ(manager.feature_resource_path("p", "f", "link"), ""); // this link leads out of the package
    EXPECT_EQ(manager.feature_resource_path("p", "f", "pack"), "");
    for (const char* bad : {"", "/a", "a/../b", "./a", "a/"})
        EXPECT_FALSE(manager.set_generated_feature_resource_default("p", "f", "pack", bad, &error)) << bad;
    EXPECT_TRUE(manager.set_generated_feature_resource_default("p", "f", "pack", "packs/game", &error));
    EXPECT_EQ(manager.feature_resource_path("p", "f", "pack"), manager.root / "packs/game");
    EXPECT_TRUE(manager.set_feature_resource_path("p", "f", "own", folder.path / "secret", &error)) << error;
    EXPECT_EQ(manager.feature_resource_path("p", "f", "own"), folder.path / "secret");
    EXPECT_TRUE(manager.set_feature_resource_path("p", "f", "own", "", &error)) << error;
    EXPECT_EQ(manager.feature_resource_path("p", "f", "own"), package / "file") << "the default again";
}

// --- Preparers ---

TEST_F(ModResourcesTest, PreparersCreateOnlyDeclaredFiles) {
    static std::filesystem::path s_made;
    static std::string s_output;
    media_preparers().clear();
    const std::string source = "input_only = true\nrequired = true\nshared_source = \"disc\"";
    add("p", manifest_head("p", "1.0.0", "prepare = \"maker\"\n") + feature("f", true) + resource("in", source) +
                 resource("out", "required = true\n" + verified("made")));
    add("q", manifest_head("q", "1.0.0", "prepare = \"maker\"\n") + feature("f") + resource("in", source));
    scan();
    ASSERT_EQ(error, "");
    const auto prepare = [&](const ModPackageManager::Progress& progress = {}) {
        error.clear();
        return manager.prepare_resources("GAME", "disc.cue", folder.path, &error, false, progress);
    };
    EXPECT_FALSE(prepare());
    EXPECT_EQ(error, "p: media preparer is not installed");
    mod_register_media_preparer("maker",
                                [](const ModPrepareContext& context, auto& outputs, std::string& why) {
                                    why = "no input";
                                    s_made = context.imports_dir / "made";
                                    outputs[s_output] = s_made;
                                    return !context.inputs.at("in").empty();
                                },
                                {});
    EXPECT_FALSE(prepare());
    EXPECT_EQ(error, "p: select The in");
    // A selected file serves all packages that name the same source.
    ASSERT_TRUE(manager.set_feature_resource_path("q", "f", "in", folder.write("donor", "d"), &error)) << error;
    s_output = "in";
    EXPECT_FALSE(prepare());
    EXPECT_EQ(error, "preparer returned an undeclared or unverified output");
    s_output = "out";
    EXPECT_FALSE(prepare([](float, const std::string& text) { return text != "Verifying prepared content"; }));
    EXPECT_EQ(error, "Preparation canceled.");
    EXPECT_EQ(manager.feature_resource_path("p", "f", "out"), "");
    EXPECT_EQ(manager.resolve("GAME", "", "", false).errors, (Errors{"p/f: required resource not selected: out"}));
    EXPECT_TRUE(manager.resolve("GAME", "", "", true).ok); // only a preview

    EXPECT_TRUE(prepare()) << error;
    EXPECT_EQ(manager.feature_resource_path("p", "f", "out"), s_made);
    folder.write("made", "mode");
    EXPECT_EQ(manager.resolve("GAME", "", "", false).errors, (Errors{"p/f: out: donor SHA-256 does not match"}));
    folder.write("made", "made");
    const ModResolution plan = manager.resolve("GAME", "", "", false);
    ASSERT_EQ(plan.resources.size(), 1u);
    EXPECT_EQ(*plan.resources[0].data, (std::vector<u8>{'m', 'a', 'd', 'e'}));
    media_preparers().clear();
}

// --- Media ---

struct ModMediaTest : testing::Test {
    TempFolder folder;
    std::shared_ptr<const std::vector<u8>> data;

    std::string load(const std::string& format, const std::filesystem::path& path, u64 size, const std::string& digest) {
        std::string error = "untouched";
        data = std::make_shared<std::vector<u8>>(1);
        const bool loaded = load_mod_media(path, format, size, digest, data, &error);
        EXPECT_EQ(loaded, data != nullptr);
        return error;
    }
};

TEST_F(ModMediaTest, DiscsOfEveryKindGiveTheSameBytes) {
    const Disc disc = small_disc();
    write_cue(disc, folder.path / "a.cue");
    write_iso(disc, folder.path / "a.iso");
    const std::string user_data = read_all(folder.path / "a.iso");
    const std::string digest = sha256_text(user_data);
    for (const char* name : {"a.cue", "a.iso"}) {
        EXPECT_EQ(load("psx-disc", folder.path / name, user_data.size(), digest), "") << name;
        EXPECT_TRUE(data && std::equal(data->begin(), data->end(), user_data.begin(), user_data.end(),
                                       [](u8 a, char b) { return a == u8(b); }));
    }
    EXPECT_EQ(load("psx-disc", folder.path / "a.cue", user_data.size() - 2048, digest), "donor data-track size does not match");
    EXPECT_EQ(load("psx-disc", folder.path / "none.cue", 2048, digest), "cannot open donor disc");
    EXPECT_EQ(load("psx-disc", folder.write("zero.iso", std::string(40 * 2048, 0)), 40 * 2048, digest),
              "donor disc is not a 2048-byte ISO9660 volume");
}

TEST_F(ModMediaTest, CartridgesMayHaveAnyByteOrder) {
    std::string rom = "\x80\x37\x12\x40" + std::string(60, 0);
    for (int i = 4; i < 64; i++) rom[i] = char(i);
    std::string halves = rom, words = rom;
    for (int i = 0; i < 64; i++) halves[i] = rom[i ^ 1], words[i] = rom[i ^ 3];
    const std::string digest = sha256_text(rom);
    for (const std::string& dump : {rom, halves, words}) EXPECT_EQ(load("n64-rom", folder.write("rom", dump), 64, digest), "");
    EXPECT_EQ(load("n64-rom", folder.write("rom", std::string(64, 1)), 64, digest), "unrecognized N64 ROM byte order");
    EXPECT_EQ(load("n64-rom", folder.write("rom", std::string(62, 1)), 62, digest), "invalid N64 ROM size");
    EXPECT_EQ(load("file", folder.path / "rom", 64, digest), "donor file size does not match");
    EXPECT_EQ(load("file", folder.path / "rom", 62, digest), "donor SHA-256 does not match");
    EXPECT_EQ(load("file", folder.path / "none", 62, digest), "cannot read complete donor file");
    EXPECT_EQ(load("odd", folder.path / "rom", 62, digest), "unsupported donor media format");
    EXPECT_EQ(load("file", folder.path / "rom", 0, digest), "invalid donor size or SHA-256");
}
