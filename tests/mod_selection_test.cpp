// Tests the catalog and the player's choices: what a scan finds, what else changes with a choice, and the state file.
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

using Errors = std::vector<std::string>;

static std::string constraint(const std::string& feature, const std::string& needs, const std::string& more = "") {
    return "[[constraint]]\nfeature = \"" + feature + "\"\nkind = \"requires_feature\"\nrequires_feature = \"" + needs +
           "\"\n" + more;
}
static std::string requirement(const std::string& feature, const std::string& package, const std::string& needs,
                               const std::string& more = "") {
    return "[[requirement]]\nfeature = \"" + feature + "\"\npackage = \"" + package + "\"\nrequires_feature = \"" + needs +
           "\"\n" + more;
}

struct ModSelectionTest : testing::Test, ModsFolder {
    std::string state() const { return read_all(folder.path / "mods/state.toml"); }
};

// --- The catalog ---

TEST_F(ModSelectionTest, ScanFindsValidPackagesAndReportsOthers) {
    add("a", manifest_head("a", "1.9.0"), "1.9.0", "bundled");
    add("a", manifest_head("a", "1.10.0"), "1.10.0");
    add("broken", "format_version = ", "1.0.0");
    add("moved", manifest_head("moved", "1.0.0"), "2.0.0");
    add("secret", manifest_head("secret", "1.0.0", "channel = \"developer\"\n"));
    add("mixed", manifest_head("mixed") + feature("f") + feature("dev") + "channel = \"developer\"\n" +
                     integer_option("f", "n", 0, 1, 0) + integer_option("dev", "n", 0, 1, 0));
    folder.write("mods/installed/empty/1.0.0/readme", "");
    ASSERT_TRUE(manager.scan(&error)) << error;
    ASSERT_EQ(manager.warnings.size(), 2u);
    EXPECT_TRUE(manager.warnings[1].ends_with(": package path does not match manifest id/version"));
    EXPECT_EQ(manager.packages.size(), 2u);
    EXPECT_EQ(manager.selected_package("a")->version, "1.10.0");
    EXPECT_EQ(manager.packages["mixed"]["1.0.0"].features.size(), 1u);
    EXPECT_EQ(manager.packages["mixed"]["1.0.0"].options.size(), 1u);

    EXPECT_FALSE(manager.select_version("a", "3.0.0", &error));
    EXPECT_TRUE(manager.select_version("a", "1.9.0", &error));
    EXPECT_EQ(manager.selected_package("a")->version, "1.9.0");
    manager.chosen.packages["a"].version = "0.1.0";
    EXPECT_EQ(manager.selected_package("a"), nullptr);
}

TEST_F(ModSelectionTest, OldCatalogMovesToItsNewPlace) {
    const std::filesystem::path old = folder.path / "mods/packages";
    add("a", manifest_head("a"), "1.0.0", "packages");
    add("b", manifest_head("b"), "1.0.0", "packages");
    add("b", manifest_head("b"), "1.0.0", "bundled");
    scan();
    EXPECT_EQ(error, "");
    EXPECT_TRUE(manager.packages.contains("a"));
    EXPECT_FALSE(std::filesystem::exists(old));
    EXPECT_FALSE(std::filesystem::exists(folder.path / "mods/installed/b"));
}

TEST_F(ModSelectionTest, OtherFilesInTheOldCatalogStay) {
    const std::filesystem::path old = folder.path / "mods/packages";
    add("a", manifest_head("a"), "1.0.0", "packages");
    add("b", manifest_head("b") + "# mine", "1.0.0", "packages");
    add("b", manifest_head("b"), "1.0.0", "bundled");
    folder.write("mods/packages/mymod.psxmod", "x");
    folder.write("mods/packages/notes/2024/thesis.txt", "x");
    scan();
    EXPECT_TRUE(manager.packages.contains("a"));
    EXPECT_FALSE(std::filesystem::exists(old / "a"));
    EXPECT_TRUE(read_all(old / "b/1.0.0/manifest.toml").ends_with("# mine"));
    EXPECT_TRUE(std::filesystem::exists(old / "mymod.psxmod"));
    EXPECT_TRUE(std::filesystem::exists(old / "notes/2024/thesis.txt"));
    EXPECT_EQ(manager.warnings.size(), 1u);
}

// --- Edits ---

TEST_F(ModSelectionTest, FeaturesEnableWhatTheyNeed) {
    add("p", manifest_head("p") + feature("a") + feature("b") + feature("c") + integer_option("b", "o", 0, 9, 1) +
                 constraint("a", "b", "requires_option = \"o\"\nrequires_value = \"2\"\n") + constraint("b", "a") +
                 constraint("c", "a"));
    scan();
    ASSERT_EQ(error, "");
    EXPECT_TRUE(manager.set_feature_enabled("p", "c", true, &error)) << error;
    for (const char* id : {"a", "b", "c"}) EXPECT_TRUE(manager.feature_enabled("p", id)) << id;
    EXPECT_EQ(manager.feature_option_value("p", "b", "o"), "2");
    EXPECT_TRUE(manager.set_feature_option("p", "b", "o", "3", &error)) << error; // a requires 2, and the others require a
    for (const char* id : {"a", "b", "c"}) EXPECT_FALSE(manager.feature_enabled("p", id)) << id;
}

// There are more than 2^41 paths from the first feature to the last.
TEST_F(ModSelectionTest, TangledRequirementsAreResolved) {
    std::string text = manifest_head("p");
    for (int i = 0; i <= 60; i++) text += feature("f" + std::to_string(i));
    for (int i = 0; i < 60; i++)
        for (int j = i + 1; j <= std::min(i + 2, 60); j++) text += constraint("f" + std::to_string(i), "f" + std::to_string(j));
    add("p", text);
    scan();
    EXPECT_TRUE(manager.set_feature_enabled("p", "f0", true, &error)) << error;
    EXPECT_TRUE(manager.feature_enabled("p", "f60"));
}

TEST_F(ModSelectionTest, RefusedEditsChangeNothing) {
    add("p", manifest_head("p") + feature("f", true) + integer_option("f", "low", 0, 9, 1) +
                 integer_option("f", "high", 0, 9, 5) +
                 "[[constraint]]\nfeature = \"f\"\nkind = \"ordered_integer\"\ndirection = \"nondecreasing\"\n"
                 "options = [\"low\", \"high\"]\n[[resource]]\nfeature = \"f\"\nid = \"r\"\nlabel = \"R\"\n");
    add("old", manifest_head("old") + "[[option]]\nid = \"o\"\nlabel = \"O\"\ntype = \"boolean\"\n");
    scan();
    ASSERT_EQ(error, "");
    const auto expect = [&](bool done, const std::string& message) {
        EXPECT_FALSE(done) << message;
        EXPECT_EQ(error, message);
    };
    expect(manager.set_feature_option("p", "f", "low", "6", &error), "p/f: Label low must be less than or equal to Label high");
    EXPECT_EQ(manager.feature_option_value("p", "f", "low"), "1");
    expect(manager.set_feature_option("p", "f", "low", "10", &error), "invalid feature option value");
    expect(manager.set_feature_option("p", "f", "none", "1", &error), "unknown feature option");
    expect(manager.set_feature_enabled("old", "legacy", true, &error), "unknown package feature");
    expect(manager.set_enabled("p", true, &error), "feature-style packages must be enabled per feature");
    expect(manager.set_enabled("none", true, &error), "package is not installed");
    expect(manager.set_option("p", "low", "1", &error), "feature-style package options must name a feature");
    expect(manager.set_option("old", "o", "1", &error), "invalid option value");
    expect(manager.set_feature_resource_path("p", "f", "r", folder.path, &error), "selected resource path is not a file");
    expect(manager.set_feature_resource_path("p", "f", "r", folder.write("\xFF", ""), &error),
           "selected resource path is not UTF-8 text"); // state.toml couldn't hold it
    expect(manager.set_quick_visible("p", "none", true, &error), "unknown feature: p/none");
    EXPECT_TRUE(manager.chosen.packages.empty());
}

// --- Between packages ---

TEST_F(ModSelectionTest, PackagesEnableWhatTheyNeed) {
    add("a", manifest_head("a") + feature("f", true) + integer_option("f", "n", 0, 9, 1) + requirement("f", "b", "g") +
                 requirement("f", "c", "h", "when = {n = \"2\"}\n"));
    add("b", manifest_head("b") + feature("g") + requirement("g", "c", "i", "version = \"^2.0.0\"\n"));
    add("c", manifest_head("c") + feature("h") + feature("i"));
    scan();
    ASSERT_EQ(error, "");
    EXPECT_TRUE(manager.set_feature_enabled("b", "g", false, &error));
    EXPECT_TRUE(manager.feature_implicitly_enabled("b", "g"));
    EXPECT_FALSE(manager.feature_implicitly_enabled("a", "f"));
    EXPECT_FALSE(manager.feature_implicitly_enabled("c", "h"));

    std::vector<ModResolution::ImplicitFeature> implicit;
    std::vector<ModResolution::Diagnostic> diagnostics;
    Errors errors;
    manager.effective_selections(&implicit, &diagnostics, &errors);
    ASSERT_EQ(implicit.size(), 1u);
    EXPECT_EQ(implicit[0].required_by_package, "a");
    EXPECT_EQ(errors, (Errors{"b/g requires c/i, but c 1.0.0 does not satisfy ^2.0.0"}));
    ASSERT_EQ(diagnostics.size(), 1u);
    EXPECT_EQ(diagnostics[0].key, "requirement:c/i");

    EXPECT_FALSE(manager.remove_version("b", "1.0.0", &error));
    EXPECT_EQ(error, "cannot remove a version required by a/f");
    EXPECT_FALSE(manager.remove_version("a", "1.0.0", &error));
    EXPECT_EQ(error, "cannot remove an active package version");
    EXPECT_TRUE(manager.remove_version("c", "1.0.0", &error)) << error;
    EXPECT_FALSE(std::filesystem::exists(folder.path / "mods/installed/c/1.0.0"));
    errors.clear();
    manager.effective_selections(nullptr, nullptr, &errors);
    EXPECT_EQ(errors, (Errors{"b/g requires c/i, but package c is not in this build's mod catalog"}));
}

// A range of versions needs two requirements.
TEST_F(ModSelectionTest, EveryRequirementMustBeMet) {
    add("a", manifest_head("a") + feature("f", true) + requirement("f", "b", "g", "version = \">=1.0.0\"\n") +
                 requirement("f", "b", "g", "version = \"<2.0.0\"\n"));
    add("b", manifest_head("b", "2.5.0") + feature("g"), "2.5.0");
    scan();
    Errors errors;
    manager.effective_selections(nullptr, nullptr, &errors);
    EXPECT_EQ(errors, (Errors{"a/f requires b/g, but b 2.5.0 does not satisfy <2.0.0"}));
}

TEST_F(ModSelectionTest, UsedAndBundledPackagesCantBeRemoved) {
    add("base", manifest_head("base"));
    add("user", manifest_head("user", "1.0.0") + "[[dependency]]\nid = \"base\"\n" + feature("f", true));
    add("own", manifest_head("own"), "1.0.0", "bundled");
    scan();
    EXPECT_FALSE(manager.remove_version("base", "1.0.0", &error));
    EXPECT_EQ(error, "cannot remove a version required by user");
    EXPECT_FALSE(manager.remove_version("own", "1.0.0", &error));
    EXPECT_EQ(error, "cannot remove a bundled package; it ships with the game");
    EXPECT_FALSE(manager.remove_version("own", "2.0.0", &error));
    EXPECT_EQ(error, "package version is not installed");
}

// --- The state file ---

TEST_F(ModSelectionTest, StateIsWrittenAndReadBack) {
    EXPECT_TRUE(manager.save_state(&error));
    EXPECT_EQ(state(), "") << "nothing to keep";

    add("a", manifest_head("a") + feature("f") + feature("g", true) + integer_option("g", "dotted.id", 0, 9, 0));
    add("old", manifest_head("old") + "[[option]]\nid = \"o\"\nlabel = \"O\"\ntype = \"boolean\"\n");
    scan();
    manager.select_version("a", "1.0.0", &error);
    manager.set_feature_enabled("a", "f", true, &error);
    manager.set_feature_option("a", "g", "dotted.id", "3", &error);
    manager.set_enabled("old", true, &error);
    manager.set_option("old", "o", "true", &error);
    manager.chosen.packages["gone"].features["x"].resources["r"] = "/a \"b\"\\\n\r\t\x01";
    manager.chosen.sources["src"] = "/disc.cue";
    EXPECT_TRUE(manager.set_quick_visible("a", "f", true, &error)) << error;
    EXPECT_EQ(state(), R"(format_version = 2

[quick_mods]
"a/f" = true

[sources]
"src" = "/disc.cue"

[[package]]
id = "a"
version = "1.0.0"

[[package]]
id = "gone"

[[package]]
id = "old"
enabled = true
[package.values]
"o" = "true"

[[feature]]
package_id = "a"
id = "f"
enabled = true

[[feature]]
package_id = "a"
id = "g"
enabled = true
[feature.values]
"dotted.id" = "3"

[[feature]]
package_id = "gone"
id = "x"
enabled = false
[feature.resources]
"r" = "/a \"b\"\\\n\r)"
                       "\t"
                       R"(\u0001"
)");
    ModPackageManager again(manager.root);
    again.scan(nullptr);
    ASSERT_TRUE(again.load_state(&error)) << error;
    EXPECT_EQ(again.chosen.packages["gone"].features["x"].resources["r"], "/a \"b\"\\\n\r\t\x01");
    EXPECT_TRUE(again.chosen.packages["a"].features["g"].enabled_set);
    EXPECT_EQ(again.feature_option_value("a", "g", "dotted.id"), "3");
    EXPECT_TRUE(again.chosen.packages["old"].enabled);
    EXPECT_EQ(again.chosen.sources["src"], "/disc.cue");
    EXPECT_EQ(again.dormant_selections(), (Errors{"gone"}));
}

TEST_F(ModSelectionTest, StateIsWrittenOnlyIfItChanges) {
    const std::string by_hand = "format_version = 2 # mine\n[[package]]\nid = 'a'\nversion = '1.0.0'\n";
    folder.write("mods/state.toml", by_hand);
    ASSERT_TRUE(manager.load_state(&error)) << error;
    EXPECT_TRUE(manager.save_state(&error)) << error;
    EXPECT_EQ(state(), by_hand);
    manager.chosen.packages["a"].version = "2.0.0";
    EXPECT_TRUE(manager.save_state(&error)) << error;
    EXPECT_NE(state(), by_hand);
}

TEST_F(ModSelectionTest, StateKeepsChangesByOtherPrograms) {
    folder.write("mods/state.toml",
                 "format_version = 2\n[[package]]\nid = 'a'\n[[package]]\nid = 'b'\n[[package]]\nid = 'c'\n");
    ModPackageManager other(folder.path / "mods");
    ASSERT_TRUE(manager.load_state(&error) && other.load_state(&error)) << error;
    other.chosen.packages["a"].version = "2.0.0";
    other.chosen.packages.erase("c");
    EXPECT_TRUE(other.save_state(&error)) << error;
    manager.chosen.packages["b"].version = "3.0.0";
    EXPECT_TRUE(manager.save_state(&error)) << error;
    ASSERT_TRUE(other.load_state(&error)) << error;
    EXPECT_EQ(other.chosen.packages["a"].version, "2.0.0");
    EXPECT_EQ(other.chosen.packages["b"].version, "3.0.0");
    EXPECT_FALSE(other.chosen.packages.contains("c"));
}

TEST_F(ModSelectionTest, UnreadableStateIsNeverOverwritten) {
    const struct {
        const char *text, *message; // `message` is null if the state can be read
    } rows[] = {
        {"format_version = 3", "unsupported state format_version"},
        {"format_version = 2\n[sources]\na = 1", "invalid shared source binding"},
        {"format_version = 2\n[quick_mods]\na = 1", nullptr},
        {"format_version = 2\n[[package]]\nid = \"A\"", "invalid state package id"},
        {"format_version = 2\n[[package]]\nid = \"a\"\nvalues = {a = 1.5}", "state option values must be scalar"},
        {"format_version = 2\n[[package]]\nid = \"a\"\nvalues = {a = -3, b = true}", nullptr},
        {"format_version = 2\n[[feature]]\npackage_id = \"a\"\nid = \"\"", "invalid state feature identity"},
        {"format_version = 1\n[[feature]]", nullptr},
        {"format_version", ""},
    };
    for (const auto& row : rows) {
        const auto path = folder.write("mods/state.toml", row.text);
        EXPECT_EQ(manager.load_state(&error), !row.message) << row.text;
        if (row.message) {
            EXPECT_TRUE(error.starts_with(path.string() + ": " + row.message)) << error;
            EXPECT_TRUE(manager.chosen.packages.empty());
            EXPECT_TRUE(manager.save_state(&error)) << error;
            EXPECT_EQ(read_all(path.string() + ".bad"), row.text);
            std::filesystem::remove(path.string() + ".bad");
        }
    }
}
