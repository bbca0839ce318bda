// Tests what the launcher shows of the mods, and what it can change.
#include "config/game_config.h"
#include "launcher/mod_provider.h"
#include "runtime/mods/enhancements.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/netplay_plan.h"
#include "tests/mod_rig.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>

struct ModProviderTest : testing::Test, ModsFolder {
    const TovelLauncherCModProvider& table = *mod_runtime_launcher_provider();

    void start() { ASSERT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error; }
    std::string last_error() const { return table.error(nullptr); }
    TovelLauncherCModFeature feature_at(int index) const {
        TovelLauncherCModFeature feature = {};
        table.feature_get(nullptr, index, &feature);
        return feature;
    }
};

TEST_F(ModProviderTest, ListsPackagesFeaturesAndOptions) {
    std::string links;
    for (int i = 0; i < 11; i++)
        links += "[[author_link]]\nname = \"" + std::to_string(i) + "\"\nurl = \"https://example.org\"\n";
    add("a", manifest_head("a", "1.0.0", "author = \"Ann\"\n") + links + feature("f", true) + feature("g") +
                 "[[option]]\nfeature = \"f\"\nid = \"off\"\nlabel = \"Off\"\ntype = \"boolean\"\n" +
                 integer_option("f", "n", 0, 9, 4) + "disabled_by = \"off\"\n" +
                 "[[resource]]\nfeature = \"g\"\nid = \"file\"\nlabel = \"File\"\n");
    add("b", manifest_head("b"), "1.0.0", "bundled");
    add("b", manifest_head("b", "2.0.0"), "2.0.0");
    start();

    EXPECT_EQ(table.package_count(nullptr), 2);
    TovelLauncherCModPackage package;
    ASSERT_TRUE(table.package_get(nullptr, 0, &package));
    EXPECT_STREQ(package.id, "a");
    EXPECT_EQ(package.link_count, 8);
    EXPECT_TRUE(package.any_enabled);
    EXPECT_FALSE(package.removable) << "it is in use";
    EXPECT_FALSE(table.package_get(nullptr, 2, &package));
    EXPECT_FALSE(table.package_get(nullptr, -1, &package));
    EXPECT_FALSE(table.package_get(nullptr, 0, nullptr));

    EXPECT_EQ(table.feature_count(nullptr), 3);
    EXPECT_STREQ(feature_at(0).author, "Ann") << "the package's";
    EXPECT_EQ(feature_at(0).option_count, 2);
    EXPECT_STREQ(feature_at(2).package_version, "2.0.0");

    TovelLauncherCModVersion version;
    ASSERT_EQ(table.version_count(nullptr, "b"), 2);
    ASSERT_TRUE(table.version_get(nullptr, "b", 0, &version));
    EXPECT_FALSE(version.active || version.removable) << "bundled";
    ASSERT_TRUE(table.version_get(nullptr, "b", 1, &version));
    EXPECT_TRUE(version.active && version.removable);

    TovelLauncherCModOption option;
    ASSERT_TRUE(table.feature_option_get(nullptr, "a", "f", 1, &option));
    EXPECT_STREQ(option.value, "4");
    EXPECT_FALSE(option.disabled);
    EXPECT_TRUE(table.feature_set_option(nullptr, "a", "f", "off", "true")) << last_error();
    ASSERT_TRUE(table.feature_option_get(nullptr, "a", "f", 1, &option));
    EXPECT_TRUE(option.disabled);

    TovelLauncherCModResource resource;
    const std::string file = folder.write("file", "");
    ASSERT_TRUE(table.feature_resource_get(nullptr, "a", "g", 0, &resource));
    EXPECT_STREQ(resource.status, "Not selected");
    EXPECT_TRUE(table.feature_resource_set_path(nullptr, "a", "g", "file", file.c_str())) << last_error();
    ASSERT_TRUE(table.feature_resource_get(nullptr, "a", "g", 0, &resource));
    EXPECT_TRUE(resource.verified);
    std::filesystem::remove(file);
    ASSERT_TRUE(table.feature_resource_get(nullptr, "a", "g", 0, &resource));
    EXPECT_STREQ(resource.status, "Selected path is missing");
}

static GameConfig described_game(const std::string& id) {
    GameConfig title;
    title.config_path = "game.toml";
    title.id = id;
    return title;
}

TEST_F(ModProviderTest, EachGameHasItsOwnSelection) {
    add("a", manifest_head("a") + feature("f"));
    const std::string common = "format_version = 2\n[[feature]]\npackage_id = \"a\"\nid = \"f\"\nenabled = true\n";
    folder.write("mods/state.toml", common); // the player's choices for the built-in game
    start();
    const auto is_on = [&](const char* game) {
        EXPECT_TRUE(mod_runtime_set_game(described_game(game), "", &error)) << error;
        return feature_at(0).enabled != 0;
    };
    EXPECT_FALSE(is_on("ONE"));
    EXPECT_FALSE(is_on("TWO"));
    EXPECT_TRUE(table.feature_enable(nullptr, "a", "f", 1)) << last_error();
    EXPECT_FALSE(is_on("ONE"));
    EXPECT_TRUE(is_on("TWO")) << "kept when the player went on to the other";
    start();
    EXPECT_FALSE(is_on("ONE"));
    EXPECT_TRUE(is_on("TWO"));
    EXPECT_EQ(read_all(folder.path / "mods/state.toml"), common);
}

TEST_F(ModProviderTest, TexturePacksHaveADefaultFolder) {
    add("t", manifest_head("t") + feature("psx.hd-textures") +
                 "[[resource]]\nfeature = \"psx.hd-textures\"\nid = \"pack\"\nlabel = \"Pack\"\nformat = \"folder\"\n");
    start();
    TovelLauncherCModResource resource;
    ASSERT_TRUE(table.feature_resource_get(nullptr, "t", "psx.hd-textures", 0, &resource));
    EXPECT_STREQ(resource.path, "") << "it could be any game's";
    for (const std::string game : {"GAME", "OTHER"}) {
        ASSERT_TRUE(mod_runtime_set_game(described_game(game), "", &error)) << error;
        ASSERT_TRUE(table.feature_resource_get(nullptr, "t", "psx.hd-textures", 0, &resource));
        EXPECT_EQ(resource.path, (folder.path / "mods/texture-packs" / game).string());
        EXPECT_TRUE(std::filesystem::is_directory(folder.path / "mods/texture-packs" / game / "replacements"));
    }
    setenv("PSXTOVEL_HD_TEXTURE_ROOT", "/packs", 1);
    ASSERT_TRUE(mod_runtime_set_game(described_game("THIRD"), "", &error)) << error;
    unsetenv("PSXTOVEL_HD_TEXTURE_ROOT");
    ASSERT_TRUE(table.feature_resource_get(nullptr, "t", "psx.hd-textures", 0, &resource));
    EXPECT_STREQ(resource.path, "/packs");
}

TEST_F(ModProviderTest, RefusedEditsSayWhy) {
    add("a", manifest_head("a") + feature("f") + integer_option("f", "n", 0, 9, 4));
    start();
    EXPECT_FALSE(table.feature_set_option(nullptr, "a", "f", "n", "10"));
    EXPECT_EQ(last_error(), "invalid feature option value");
    EXPECT_FALSE(table.install(nullptr, "none.psxmod"));
    EXPECT_NE(last_error(), "");
    EXPECT_FALSE(table.install(nullptr, folder.write("half.psxmod", std::string(100, 'x')).c_str()));
    EXPECT_EQ(last_error(), "The file is damaged or isn't a mod. Try to download it again. (ZIP end record is missing)");
    EXPECT_TRUE(table.feature_enable(nullptr, "a", "f", 1));
    EXPECT_EQ(last_error(), "");
    EXPECT_FALSE(table.feature_enable(nullptr, nullptr, "f", 1));
}

TEST_F(ModProviderTest, ShowsConflicts) {
    const std::string patch = "[[patch]]\nfeature = \"f\"\ntarget = \"main_exe\"\naddress = 0x80010000\nexpected = \"00\"\n";
    add("a", manifest_head("a") + feature("f") + patch + "replace = \"01\"\n");
    add("b", manifest_head("b") + feature("f") + patch + "replace = \"02\"\n");
    start();
    ASSERT_TRUE(mod_runtime_commit(folder.write("disc.iso", "disc"), &error, true)) << error;
    EXPECT_TRUE(table.feature_enable(nullptr, "a", "f", 1));
    EXPECT_EQ(table.diagnostic_count(nullptr, "a", "f"), 0);
    EXPECT_TRUE(table.feature_enable(nullptr, "b", "f", 1));
    TovelLauncherCModDiagnostic diagnostic;
    ASSERT_TRUE(table.diagnostic_get(nullptr, "b", "f", 0, &diagnostic));
    EXPECT_STREQ(diagnostic.other_package, "a");
    EXPECT_STREQ(diagnostic.message, "The f (b) can't be on together with The f (a). Turn one of them off.");
    EXPECT_TRUE(feature_at(0).has_diagnostic);
    EXPECT_FALSE(mod_runtime_commit(folder.path / "disc.iso", &error, true));
}

TEST_F(ModProviderTest, ACommittedPlanIsValidUntilSomethingChanges) {
    add("a", manifest_head("a") + feature("f"));
    start();
    const auto disc = folder.write("disc.iso", "disc");
    EXPECT_FALSE(mod_runtime_is_committed(disc));
    ASSERT_TRUE(table.commit(nullptr, disc.c_str())) << last_error();
    EXPECT_TRUE(mod_runtime_is_committed(disc));
    EXPECT_FALSE(mod_runtime_is_committed(folder.path / "other.iso"));
    ASSERT_TRUE(table.feature_enable(nullptr, "a", "f", 1)) << last_error();
    EXPECT_FALSE(mod_runtime_is_committed(disc));
    ASSERT_TRUE(table.commit(nullptr, disc.c_str())) << last_error();
    mod_runtime_clear_for_netplay();
    EXPECT_FALSE(mod_runtime_is_committed(disc));
}

TEST_F(ModProviderTest, WithoutAGameTomlTheDiscIdentifiesTheGame) {
    const auto for_game = [](const std::string& id, const std::string& game) {
        std::string manifest = manifest_head(id) + feature("f", true);
        return manifest.replace(manifest.find('*'), 1, game);
    };
    add("ours", for_game("ours", "SLUS-12345"));
    add("theirs", for_game("theirs", "SLUS_123.45"));
    ASSERT_TRUE(mod_runtime_initialize(folder.path / "mods", "", 0, {}, &error)) << error;
    EXPECT_FALSE(feature_at(0).has_diagnostic) << "no disc is known yet";
    const std::string disc = folder.path / "disc.cue";
    write_cue(small_disc(), disc);
    ASSERT_TRUE(mod_runtime_commit(disc, &error, true)) << error;
    EXPECT_EQ(mods().plan.selections.size(), 0u);
    EXPECT_EQ(mods().plan.left_out, std::vector<std::string>{"theirs"});
    EXPECT_FALSE(feature_at(0).has_diagnostic);
    EXPECT_STREQ(feature_at(1).diagnostic, "For another game: SLUS_123.45");
    ASSERT_TRUE(mod_runtime_commit(folder.write("plain.iso", "no serial"), &error, true)) << error;
    EXPECT_STREQ(feature_at(0).diagnostic, "For another game: SLUS-12345");
}

TEST_F(ModProviderTest, WidescreenNeedsAGameThatSupportsIt) {
    add("wide", manifest_head("wide") + feature("f") + "[[plugin]]\nfeature = \"f\"\nid = \"psx.widescreen\"\n");
    start();
    for (const bool says_how : {false, true, false}) {
        GameConfig title;
        title.config_path = "game.toml";
        title.id = says_how ? "WIDE" : "PLAIN";
        title.ws_gte_game_mode = says_how;
        ASSERT_TRUE(mod_runtime_set_game(title, "", &error)) << error;
        EXPECT_STREQ(feature_at(0).diagnostic, says_how ? "" : "Not set up for this game");
    }
}

// --- Nothing locks a player out ---

TEST_F(ModProviderTest, RemovingAVersionKeepsTheOthers) {
    add("a", manifest_head("a") + feature("f"), "1.0.0", "bundled");
    start();
    const auto disc = folder.write("disc.iso", "disc");
    for (const char* version : {"1.0.0", "2.0.0"}) { // version 1.0.0 hides the bundled package
        const auto archive = folder.write("a.psxmod", zip({{"manifest.toml", manifest_head("a", version) + feature("f")}}));
        ASSERT_TRUE(table.install(nullptr, archive.c_str())) << last_error();
    }
    ASSERT_TRUE(mod_runtime_commit(disc, &error, true)) << error;
    EXPECT_STREQ(feature_at(0).package_version, "2.0.0");

    ASSERT_TRUE(table.remove(nullptr, "a", "2.0.0")) << last_error();
    EXPECT_STREQ(feature_at(0).package_version, "1.0.0");
    ASSERT_TRUE(table.remove(nullptr, "a", "1.0.0")) << last_error();
    EXPECT_STREQ(feature_at(0).package_version, "1.0.0") << "the one that came with the program";
    EXPECT_TRUE(mod_runtime_commit(disc, &error, true)) << error;

    folder.write("mods/state.toml", "format_version = 2\n[[package]]\nid = \"a\"\nversion = \"0.9.0\"\n");
    start();
    EXPECT_TRUE(mod_runtime_commit(disc, &error, true)) << error;
    EXPECT_EQ(read_all(folder.path / "mods/state.toml").find("0.9.0"), std::string::npos);
}

TEST_F(ModProviderTest, ValuesThatANewVersionLacksAreReset) {
    const auto manifest = [](const char* version, int most) {
        return manifest_head("a", version) + feature("f", true) + integer_option("f", "n", 0, most, 1) +
               integer_option("f", "m", 0, 9, 1);
    };
    add("a", manifest("1.0.0", 9));
    start();
    for (const char* option : {"n", "m"}) EXPECT_TRUE(table.feature_set_option(nullptr, "a", "f", option, "7"));
    const auto archive = folder.write("a.psxmod", zip({{"manifest.toml", manifest("2.0.0", 5)}}));
    ASSERT_TRUE(table.install(nullptr, archive.c_str())) << last_error();
    for (const auto& [index, value] : {std::pair(0, "1"), std::pair(1, "7")}) {
        TovelLauncherCModOption option;
        ASSERT_TRUE(table.feature_option_get(nullptr, "a", "f", index, &option));
        EXPECT_STREQ(option.value, value) << index;
    }
    EXPECT_TRUE(mod_runtime_commit(folder.write("disc.iso", "disc"), &error, true)) << error;
}

TEST_F(ModProviderTest, ADamagedSelectionIsSetAside) {
    add("a", manifest_head("a") + feature("f"));
    for (const std::string text : {"enabled=1", "format_version = 3"}) {
        folder.write("mods/state.toml", text);
        EXPECT_FALSE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error));
        EXPECT_NE(error.find("The old file was kept as:\n" + (folder.path / "mods/state.toml.bad").string()), std::string::npos)
            << error;
        EXPECT_EQ(table.feature_count(nullptr), 1);
        EXPECT_TRUE(table.feature_enable(nullptr, "a", "f", 1)) << last_error();
        EXPECT_TRUE(mod_runtime_commit(folder.write("disc.iso", "disc"), &error, true)) << error;
        start();
        EXPECT_TRUE(feature_at(0).enabled);
    }
    EXPECT_EQ(read_all(folder.path / "mods/state.toml.bad"), "enabled=1");
    EXPECT_EQ(read_all(folder.path / "mods/state.toml.bad2"), "format_version = 3") << "the first may be the better one";
}

// The test limits the size of files, which has the same effect as a full disk.
TEST_F(ModProviderTest, GamesStartEvenIfNothingCanBeSaved) {
    add("a", manifest_head("a") + feature("f"));
    start();
    const auto disc = folder.write("disc.iso", "disc");
    EXPECT_TRUE(mod_runtime_commit(disc, &error, true)) << error;
    EXPECT_FALSE(std::filesystem::exists(folder.path / "mods/state.toml")) << "nothing was chosen";

    ASSERT_TRUE(table.feature_enable(nullptr, "a", "f", 1)) << last_error();
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit none = {0, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
    const bool committed = mod_runtime_commit(disc, &error, true);
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_TRUE(committed) << error;
    EXPECT_TRUE(mods().plan.selections["a"].features["f"].enabled);
}

TEST_F(ModProviderTest, ModsWithLongNamesCanBeChanged) {
    const std::string id(96, 'i'), version = "1.0.0-nightly.20261231.0123456789abcdef";
    add(id, manifest_head(id) + feature(id) + integer_option(id, id, 0, 9, 4));
    add(id, manifest_head(id, version) + feature(id), version);
    start();
    TovelLauncherCModVersion shown;
    ASSERT_TRUE(table.version_get(nullptr, feature_at(0).package_id, 1, &shown));
    EXPECT_TRUE(table.select(nullptr, feature_at(0).package_id, shown.version)) << last_error();
    EXPECT_TRUE(table.remove(nullptr, feature_at(0).package_id, shown.version)) << last_error();
    const TovelLauncherCModFeature feature = feature_at(0);
    EXPECT_TRUE(table.feature_enable(nullptr, feature.package_id, feature.id, 1)) << last_error();
    TovelLauncherCModOption option;
    ASSERT_TRUE(table.feature_option_get(nullptr, feature.package_id, feature.id, 0, &option));
    EXPECT_TRUE(table.feature_set_option(nullptr, feature.package_id, feature.id, option.id, "5")) << last_error();
    EXPECT_TRUE(feature_at(0).enabled);
}

// --- The program's own mods ---

TEST(BundledMods, NameOnlyExistingPlugins) {
    register_builtin_plugins();
    const std::filesystem::path bundled = std::filesystem::path(__FILE__).parent_path() / "../mods/bundled";
    const ModPluginAudit audit = mod_audit_registered_plugins({bundled});
    EXPECT_EQ(audit.errors, std::vector<std::string>());
    EXPECT_EQ(audit.undeclared, (std::vector<std::string>{"hlv.mouse-look", "hlv.widescreen"}))
        << "only a title's own package can offer these";
    for (const std::string& id : audit.declared)
        EXPECT_TRUE(mod_plugin_registered(id) || !id.starts_with("psx.")) << id; // titles' plugins only exist in the program
}

// --- Over the net ---

TEST_F(ModProviderTest, HostsKnowTheFingerprintBeforeTheMatch) {
    add("a", manifest_head("a") + feature("f", true));
    start();
    for (const char* name : {"first.iso", "second.iso"}) { // the host may change the game's disc in between
        const auto disc = folder.write(name, name);
        ASSERT_TRUE(mod_runtime_set_game(described_game("GAME"), disc, &error)) << error;
        const std::string offered = mod_runtime_plan_fingerprint_portable();
        ASSERT_TRUE(mod_runtime_commit_for_netplay(disc, &error)) << error;
        EXPECT_EQ(offered, mod_runtime_fingerprint()) << name;
        mod_runtime_end_netplay();
    }
}

TEST_F(ModProviderTest, PlansAreComparedByFingerprintWithoutALobby) {
    add("a", manifest_head("a") + feature("f", true));
    start();
    const auto disc = folder.write("disc.iso", "disc");
    ASSERT_TRUE(mod_runtime_commit_for_netplay(disc, &error)) << error;
    EXPECT_EQ(mod_runtime_session_plan_fp(), mod_runtime_fingerprint());
    const std::string agreed = mod_runtime_fingerprint();
    mod_runtime_end_netplay();
    add("b",
        "format_version = 11\nid = \"b\"\nversion = \"1.0.0\"\nname = \"b\"\n[[target]]\ngame_id = \"*\"\ndisc_sha256 = \"" +
            std::string(64, '0') + "\"\n" + feature("f"));
    start(); // with one more mod, which is off and for another disc
    ASSERT_TRUE(mod_runtime_commit_for_netplay(disc, &error)) << error;
    EXPECT_EQ(mod_runtime_fingerprint(), agreed);
    EXPECT_TRUE(mod_runtime_verify_session_plan_fp(&error));

    const std::string other = std::string(16, 'x') + "tail";
    mod_runtime_set_session_plan_fp(other);
    EXPECT_FALSE(mod_runtime_verify_session_plan_fp(&error));
    EXPECT_EQ(error, "this machine resolves the session's mods differently from the host (host xxxxxxxxxxxxxxxx, here " +
                         mod_runtime_fingerprint().substr(0, 16) + ")");
    mod_runtime_end_netplay();
    EXPECT_EQ(mod_runtime_session_plan_fp(), "");
    EXPECT_TRUE(mods().catalog().feature_enabled("a", "f"));
}
