// Tests how the player's selection becomes a plan: the order of mods, the values that they write, conflicts between them, and
// the text by which players compare their mods.
#include "mods/mods_local.h"
#include "mods/plugins.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

using Errors = std::vector<std::string>;

static std::string overlay(const std::string& feature, int offset, const std::string& data, const std::string& more = "") {
    return "[[overlay]]\nfeature = \"" + feature + "\"\ntarget = \"disc_user\"\noffset = " + std::to_string(offset) +
           "\nfile = \"" + data + "\"\nsha256 = \"" + sha256_text(data) + "\"\n" + more;
}
// Returns the head of a manifest with the disc's digest, which overlays require.
static std::string disc_head(const std::string& id) {
    return manifest_head(id) + "disc_sha256 = \"" + std::string(64, 'd') + "\"\n";
}

struct ModPlanTest : testing::Test, ModsFolder {
    ModResolution plan() {
        scan();
        EXPECT_EQ(error, "");
        return manager.resolve("GAME", "exe", std::string(64, 'd'), false);
    }
};

TEST_F(ModPlanTest, AnEmptySelectionIsValid) {
    const ModResolution empty = manager.resolve("GAME", "", "", false);
    EXPECT_TRUE(empty.ok);
    EXPECT_EQ(empty.fingerprint, sha256_text("source_disc=\n"));
}

TEST_F(ModPlanTest, CanonicalTextIsExact) {
    const auto folder_b = add("b", "");
    folder.write("mods/installed/b/1.0.0/data", "data");
    add("b", disc_head("b") + "[[dependency]]\nid = \"z\"\n" + feature("f", true) + feature("off") +
                 integer_option("f", "n", 0, 300, 7) +
                 patch("f", "0x80010000", "00000000", "replace = \"0000000f\"\norder = 5") +
                 patch("f", "0x80010008", "01020304",
                       "fields = [{offset = 2, option = \"n\", encoding = \"u16le\", addend = 1}, "
                       "{replace = \"ff\"}]") +
                 overlay("f", 4096, "data") + "[[resource]]\nfeature = \"f\"\nid = \"r\"\nlabel = \"R\"\ndefault = \"data\"\n");
    add("z", manifest_head("z") + feature("only", true));
    ModResolution found = plan();
    EXPECT_EQ(found.errors, Errors());
    ASSERT_TRUE(found.ok);
    manager.set_feature_option("b", "f", "n", "258", &error);
    found = plan();
    const std::string text = canonical_resolution(found, "disc");
    EXPECT_EQ(text, "source_disc=disc\n"
                    "z@1.0.0\n"
                    "feature:only=enabled\n"
                    "b@1.0.0\n"
                    "feature:f=enabled\n"
                    "feature:f:n=258\n"
                    "feature:off=disabled\n"
                    "sparse_main_exe@80010008:guard=01020304:owned=0=ff,2=0301,:b:f\n"
                    "main_exe@80010000:00000000>0000000f:b:f\n"
                    "disc_user_overlay@1000:" +
                        sha256_text("data") + "::b:f\nresource:b:f:r=" + (folder_b / "data").string() + "\n");
}

// The place of a mod's isolated savestates doesn't depend on the player's other mods.
TEST_F(ModPlanTest, IsolatedStatesDependOnlyOnTheirMod) {
    add("m", manifest_head("m", "1.0.0", "save_compatibility = \"isolated\"\n") + feature("f", true) + feature("g") +
                 integer_option("f", "n", 0, 9, 1) + integer_option("g", "n", 0, 9, 1));
    const std::string alone = plan().isolated;
    EXPECT_NE(alone, "");
    add("a",
        disc_head("a") + "[[dependency]]\nid = \"m\"\n" + feature("f", true) + patch("f", "0x100", "00", "replace = \"01\""));
    ASSERT_EQ(plan().packages.size(), 2u);
    EXPECT_EQ(plan().isolated, alone);
    manager.set_feature_option("m", "g", "n", "2", &error); // changes an option of a feature that is off
    EXPECT_EQ(plan().isolated, alone);
    manager.set_feature_option("m", "f", "n", "2", &error);
    EXPECT_NE(plan().isolated, alone);
    manager.set_feature_enabled("m", "f", false, &error);
    manager.set_feature_enabled("a", "f", false, &error);
    EXPECT_EQ(plan().isolated, "");
}

TEST_F(ModPlanTest, ValuesAreEncoded) {
    // Each row has an encoding, the expected bytes, the value, and the bytes that are written, if any.
    const struct {
        const char *how, *expected;
        int value;
        std::vector<u8> written;
    } rows[] = {
        {"encoding = \"u8\", offset = 1", "0000", 255, {0, 255}},
        {"encoding = \"u32le\"", "00000000", 258, {2, 1, 0, 0}},
        {"encoding = \"u8\"", "05", 5, {}},
        {"encoding = \"u8\", omit_when_default = true", "07", 3, {}}, // the value is the default, so nothing is written
        {"encoding = \"u8\", omit_when_default = true", "05", 5, {5}},
        {"encoding = \"mips_lui_ori_u32\"", "0000043c00008434", 0x12345678, {0x34, 0x12, 4, 0x3C, 0x78, 0x56, 0x84, 0x34}},
    };
    for (const auto& row : rows) {
        const bool small = std::string(row.how).find("u8") != std::string::npos;
        add("p", manifest_head("p") + feature("f", true) + integer_option("f", "n", 0, small ? 255 : 0x7FFFFFFF, 3) +
                     patch("f", "16", row.expected, std::string("replace_from = {option = \"n\", ") + row.how + "}"));
        manager.chosen.packages["p"].features["f"].values["n"] = std::to_string(row.value);
        const ModResolution found = plan();
        EXPECT_TRUE(found.ok);
        ASSERT_EQ(found.writes.size(), !row.written.empty()) << row.how << row.value;
        if (row.written.empty()) continue;
        EXPECT_EQ(found.writes[0].replace, row.written) << row.how;
    }
}

TEST_F(ModPlanTest, SelectionProblemsAreAllReported) {
    const auto on = feature("f", true);
    add("a", manifest_head("a") + "[[dependency]]\nid = \"b\"\n" + on);
    add("b", manifest_head("b", "1.0.0", "conflicts = [\"c\"]\n") + "[[dependency]]\nid = \"a\"\n" + on);
    add("c", manifest_head("c", "1.0.0", "resolver = \"builtin:odd\"\n") +
                 "[[dependency]]\nid = \"a\"\nversion = \">1.0.0\"\n" + on + integer_option("f", "n", 0, 9, 1));
    add("d", manifest_head("d") + "exe_sha256 = \"other\"\n" + on);
    add("e", manifest_head("e") + "[[dependency]]\nid = \"d\"\n" + on);
    manager.chosen.packages["c"].features["f"].values["n"] = "10";
    // Package x isn't in the catalog. The player's choice is kept, and this isn't an error.
    manager.chosen.packages["x"].version = "1.0.0";
    const ModResolution found = plan();
    EXPECT_FALSE(found.ok);
    EXPECT_TRUE(found.packages.empty());
    EXPECT_EQ(found.errors, (Errors{"package does not target this game/image: d", "b conflicts with c", "c requires a >1.0.0",
                                    "c/f: invalid value for n", "c: built-in resolver is unavailable: odd",
                                    "e requires enabled package d", "dependency cycle includes a"}));
}

TEST_F(ModPlanTest, AnUnknownDiscRunsWithoutOtherGamesMods) {
    add("a", manifest_head("a") + feature("f", true));
    add("b", disc_head("b") + feature("f", true));
    scan();
    EXPECT_FALSE(manager.resolve("GAME", "", "another", false).ok);
    const ModResolution unknown = manager.resolve("", "", "another", false);
    EXPECT_TRUE(unknown.ok);
    ASSERT_EQ(unknown.packages.size(), 1u);
    EXPECT_EQ(unknown.packages[0]->id, "a");
}

TEST_F(ModPlanTest, ModsForOtherGamesCanBeLeftOut) {
    std::string manifest = manifest_head("a") + feature("f", true);
    manifest.replace(manifest.find('*'), 1, "GAME");
    add("a", manifest);
    scan();
    EXPECT_FALSE(manager.resolve("OTHER", "", "", false).ok);
    manager.leaves_out_other_games = true;
    const ModResolution other = manager.resolve("OTHER", "", "", false);
    EXPECT_TRUE(other.ok);
    EXPECT_TRUE(other.packages.empty());
}

TEST_F(ModPlanTest, CollisionsNameTheFirstByte) {
    const std::string mine = feature("f", true) + patch("f", "0x100", "00000000", "replace = \"01020304\"");
    const struct {
        std::string theirs, message; // `message` is empty if there is no conflict
    } rows[] = {
        {patch("f", "0x100", "00000000", "replace = \"01020304\""), ""},
        {patch("f", "0x104", "00", "replace = \"09\""), ""},
        {patch("f", "0x102", "0000", "replace = \"0304\""), ""},
        {patch("f", "0x102", "0000", "replace = \"0305\""), "b/f collides at main_exe:0x103-0x104 with a/f"},
        {patch("f", "0x0FF", "000000", "fields = [{replace = \"01\"}]"), ""},
        {patch("f", "0x0FF", "000001", "fields = [{replace = \"01\"}]"),
         "b/f has an incompatible guard at main_exe:0x101-0x102 with a/f"},
        {patch("f", "0x80000102", "0000", "replace = \"0305\""), // another address of the same memory
         "b/f collides at main_exe:0x80000103-0x80000104 with a/f"},
    };
    add("a", manifest_head("a") + mine);
    for (const auto& row : rows) {
        add("b", manifest_head("b") + feature("f", true) + row.theirs);
        const ModResolution found = plan();
        EXPECT_EQ(found.errors, row.message.empty() ? Errors() : Errors{row.message});
        EXPECT_EQ(found.diagnostics.size(), found.errors.size());
    }
}

TEST_F(ModPlanTest, OverlaysAgreeWithWritesAndEachOther) {
    const std::string on = feature("f", true);
    const auto write = [](const std::string& target, int offset, const std::string& text) {
        return "[[patch]]\nfeature = \"f\"\ntarget = \"" + target + "\"\noffset = " + std::to_string(offset) +
               "\nexpected = \"00\"\nreplace = \"" + text + "\"\n";
    };
    const auto raw = [](std::string overlay) { return overlay.replace(overlay.find("user"), 4, "raw"); };
    const struct {
        std::string theirs, message;
        size_t overlays;
    } rows[] = {
        {overlay("f", 2048, "abc"), "", 1}, // an identical overlay
        {overlay("f", 2050, "cd"), "", 2},
        {overlay("f", 2050, "xd"), "b/f collides at disc_user:0x802-0x803 with a/f", 0},
        {write("disc_user", 2049, "62"), "", 1},     // the byte "b", which the overlay writes, too
        {write("disc_raw", 2352 + 25, "62"), "", 1}, // the same byte, addressed within the raw sector
        {write("disc_raw", 2352 + 25, "63"), "a/f collides at disc_user:0x801-0x802 with b/f", 0},
        {raw(overlay("f", 2352 + 26, "cd")), "", 2},
        {raw(overlay("f", 2352 + 26, "xd")), "b/f collides at disc_raw:0x94a-0x94b with a/f", 0},
        {overlay("f", 9, "z", "when_feature = {package = \"a\", feature = \"f\", enabled = false}\n"), "", 1},
    };
    for (const char* file : {"a/1.0.0/abc", "b/1.0.0/abc", "b/1.0.0/cd", "b/1.0.0/xd", "b/1.0.0/z"})
        folder.write(std::string("mods/installed/") + file, std::filesystem::path(file).filename());
    add("a", disc_head("a") + on + overlay("f", 2048, "abc"));
    for (const auto& row : rows) {
        add("b", disc_head("b") + on + row.theirs);
        const ModResolution found = plan();
        EXPECT_EQ(found.errors, row.message.empty() ? Errors() : Errors{row.message});
        EXPECT_EQ(found.overlays.size(), row.overlays);
    }
    const auto changed = folder.write("mods/installed/a/1.0.0/abc", "abd"); // the file has changed after the scan
    std::filesystem::last_write_time(changed, std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_EQ(manager.resolve("GAME", "", std::string(64, 'd'), false).errors,
              (Errors{"a/f: overlay payload changed after installation"}));
}

TEST_F(ModPlanTest, PluginsHaveOneOwner) {
    const std::string plugin = "[[plugin]]\nfeature = \"f\"\nid = \"plug\"\n";
    add("a", manifest_head("a") + feature("f", true) + plugin + plugin);
    EXPECT_EQ(plan().errors, (Errors(2, "a/f: trusted plugin is unavailable: plug")));
    mod_register_activation_plugin("plug", [] {});
    EXPECT_EQ(plan().plugins.size(), 1u);
    add("b", manifest_head("b") + feature("f", true) + plugin);
    EXPECT_EQ(plan().errors, (Errors{"b/f collides at plugin:plug with a/f"}));
    mod_clear_plugins_for_tests();
}

TEST_F(ModPlanTest, ResolversOfTheProgramAddWrites) {
    static bool s_good;
    mod_register_builtin_resolver("made", [](const ModPackage& package, const ModSelection&,
                                             const ModBuiltinResolverContext& context, auto& writes, auto&) {
        EXPECT_TRUE(context.packages.contains(package.id));
        ModResolution::Write write;
        write.expected = {1, 2};
        write.replace.resize(s_good ? 2 : 1);
        write.package = package.id;
        writes.push_back(write);
        return true;
    });
    add("a", manifest_head("a", "1.0.0", "resolver = \"builtin:made\"\n") + feature("f", true));
    s_good = true;
    EXPECT_EQ(plan().writes.size(), 1u);
    s_good = false;
    EXPECT_EQ(plan().errors, (Errors{"a/: resolver emitted invalid write"}));
    mod_clear_builtin_resolvers_for_tests();
}

// The mod has a thousand small patches, and a large one that overlaps them all.
TEST_F(ModPlanTest, ManyWritesAreQuicklyCompared) {
    std::string text = manifest_head("p") + feature("f", true) +
                       patch("f", "0", std::string(8000, '0'), "fields = [{offset = 3999, replace = \"01\"}]");
    for (int i = 0; i < 1000; i++) text += patch("f", std::to_string(i * 3), "000000", "replace = \"000102\"");
    add("p", text);
    const ModResolution found = plan();
    EXPECT_TRUE(found.ok);
    EXPECT_EQ(found.writes.size(), 1001u);
}
