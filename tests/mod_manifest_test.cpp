// Tests reading manifest.toml: the content of a valid one, and the message for each broken rule.
#include "mods/mods_local.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

struct ManifestTest : testing::Test {
    TempFolder folder;
    ModPackage package;
    std::string error;

    bool read(const std::string& text) {
        folder.write("data/over.bin", OVERLAY_BYTES);
        folder.write("data/empty.bin", "");
        const auto path = folder.write("manifest.toml", text);
        error.clear();
        const bool good = ModPackageManager::read_manifest(path, package, &error);
        if (!good) {
            EXPECT_TRUE(error.starts_with(path.string() + ": ")) << error;
            error = error.substr(std::min(error.size(), path.string().size() + 2));
        }
        return good;
    }
};

TEST_F(ManifestTest, EverythingIsRead) {
    ASSERT_TRUE(read(full_manifest())) << error;
    EXPECT_EQ(package.source_name, "Project page");
    EXPECT_EQ(package.directory, folder.path);
    ASSERT_EQ(package.features.size(), 2u);
    EXPECT_TRUE(package.features[0].vsync_off);
    EXPECT_FALSE(package.features[1].default_enabled); // 1 isn't a boolean
    EXPECT_EQ(package.features[1].channel, ModChannel::experimental);
    EXPECT_TRUE(package.features[1].host_only);
    EXPECT_EQ(package.options[0].default_value, "9");
    EXPECT_EQ(package.options[3].default_value, "false");
    EXPECT_EQ(package.requirements[0].version, "*");
    const ModPatch& patch = package.patches[0];
    EXPECT_EQ(patch.expected, (std::vector<u8>{0xDE, 0xAD, 0xBE, 0xEF}));
    EXPECT_EQ(patch.when, (ModConditions{{"sw", "true"}}));
    EXPECT_EQ(patch.when_integer_value, 3);
    EXPECT_EQ(package.patches[2].target, ModPatchTarget::disc_raw);
    EXPECT_EQ(package.patches[2].order, 2);
    EXPECT_EQ(package.overlays[0].file, folder.path / "data/over.bin");
    EXPECT_EQ(package.overlays[0].size, OVERLAY_BYTES.size());
    EXPECT_EQ(package.remarks, std::vector<std::string>{"feature.default_enabled should be true or false (line 25)"});
}

TEST_F(ManifestTest, UnknownKeysAreReported) {
    ASSERT_TRUE(read("desription = 'd'\n" + manuals_example() + "default_enable = true\n[[plugins]]\nid = 'x'\n")) << error;
    EXPECT_EQ(package.remarks, (std::vector<std::string>{"unknown key desription; is it misspelled? (line 1)",
                                                         "unknown key plugin.default_enable; is it misspelled? (line 55)",
                                                         "unknown key plugins; is it misspelled? (line 56)"}));
}

TEST_F(ManifestTest, TheManualsExampleIsValid) {
    ASSERT_TRUE(read(manuals_example())) << error;
    EXPECT_EQ(package.features.size(), 2u);
}

// Each row changes the manifest above in one place.
TEST_F(ManifestTest, EveryMistakeIsReported) {
    const std::string good = full_manifest();
    const std::string digest = sha256_text("x");
    const struct {
        const char *from, *to, *message;
    } rows[] = {
        {"format_version = 11", "format_version = 12", "unsupported format_version"},
        {"format_version = 11", "format_version = 4294967297", "unsupported format_version"},
        {"format_version = 11", "format_version = 12\nchannel = \"odd\"", "channel must be stable, experimental or developer"},
        {"format_version = 11", "format_version = 8", "media preparation requires format_version 9 and a valid provider id"},
        {"full.package", ".package", "invalid package id"},
        {"1.2.0-beta", "1.2", "invalid semantic version"},
        {"1.2.0-beta", "1.2.0-/../../../x", "invalid semantic version"}, // a version becomes the name of a folder
        {"\"Full\"", "\"\"", "package name is empty"},
        {"https://", "HTTPS://", "source URL must use http or https"},
        {"http://", "file://", "author link URL must use http or https"},
        {"prepare", "resolver = \"odd\"\nprepare", "resolver must be declarative or builtin:<id>"},
        {"prepare", "save_compatibility = \"odd\"\nprepare", "save_compatibility must be shared or isolated"},
        {"[\"other\"]", "[\"Other\"]", "invalid conflict id"},
        {"game_id = \"GAME\"", "game_id = \"\"", "target game_id is empty"},
        {"id = \"base\"", "id = \"BASE\"", "invalid dependency id"},
        {"vsync = \"off\"", "vsync = \"on\"", "feature vsync must be \"off\""},
        {"id = \"g\"", "id = \"f\"", "invalid or duplicate feature id"},
        {"name = \"G\"", "name = \"\"", "feature name is empty"},
        {"id = \"high\"", "id = \"low\"", "invalid or duplicate option id"},
        {"default = 9", "default = 10", "invalid integer bounds/default"},
        {"default = \"wide\"", "default = \"odd\"", "choice default is not declared"},
        {"type = \"boolean\"", "type = \"odd\"", "unknown option type"},
        {"type = \"boolean\"", "type = \"boolean\"\ndisabled_by = \"sw\"", "option disabled_by references itself"},
        {"type = \"boolean\"", "type = \"boolean\"\ndisabled_by = \"low\"",
         "option disabled_by must name a boolean option in the same feature"},
        {"size = 536870912", "size = 536870913", "invalid verified media identity or format"},
        {"label = \"Medium\"", "label = \"\"", "resource label is empty"},
        {"label = \"Medium\"", "label = \"M\"\nshared_source = \"s\"", "shared_source requires an input resource and valid id"},
        {"label = \"Medium\"", "label = \"M\"\ndefault = \"../x\"",
         "resource default must be a safe package-relative file or folder"},
        {"prepare = \"maker\"", "", "source inputs require a trusted preparer"},
        {"nondecreasing", "nonincreasing", "constraint defaults are invalid: Low must be greater than or equal to High"},
        {"[\"low\", \"high\"]", "[\"low\"]", "ordered_integer requires at least two options"},
        {"[\"low\", \"high\"]", "[\"low\", \"mode\"]", "ordered_integer must reference same-feature integer options"},
        {"[\"low\", \"high\"]", "[\"low\", \"low\"]", "ordered_integer contains a duplicate option"},
        {"requires_feature = \"g\"", "requires_feature = \"g\"\nrequires_option = \"o\"",
         "requires_feature option constraint requires both requires_option and requires_value"},
        {"requires_feature = \"x\"", "requires_feature = \"x\"\nodd = 1", "requirement has unknown field: odd"},
        {"package = \"base\"", "package = \"full.package\"",
         "requirement names its own package; use a requires_feature [[constraint]] instead"},
        {"{mode = \"tall\"}", "{mode = \"odd\"}", "requirement condition has invalid option value"},
        {"when_value = \"true\"\n", "", "patch condition requires both when_option and when_value"},
        {"when_value = \"true\"", "when_value = \"true\"\nwhen = {sw = \"false\"}", "patch has conflicting conditions for sw"},
        {"address = 0x80010000", "address = 0xFFFFFFFD", "main_exe patch exceeds 32-bit guest address space"},
        {"address = 0x80010000", "address = 9223372036854775807", "main_exe patch exceeds 32-bit guest address space"},
        {"replace = \"00000001\"", "replace = \"000001\"", "patch expected/replace must be equal-length non-empty hex"},
        {"replace = \"00000001\"", "replace = \"00000001\"\nfields = []",
         "patch requires exactly one of replace, replace_from, or fields"},
        {"value = 3}", "value = 4}", "when_integer equality value is not selectable"},
        {"value = 3}", "value = 11}", "when_integer value is outside option bounds"},
        {"0000 043c", "0000 003c", "typed MIPS encoding guard is not a linked LUI/ORI register pair"},
        {"\"high\", encoding = \"mips_lui_ori_u32\"", "\"high\", encoding = \"u8\"",
         "replace_from option range/addend does not fit encoding"},
        {"encoding = \"mips_lui_ori_u32\"", "encoding = \"u32le\", offset = 5",
         "replace_from value exceeds expected byte range"},
        {"encoding = \"mips_lui_ori_u32\"", "encoding = \"u32le\", addend = 9223372036854775807",
         "replace_from option range/addend does not fit encoding"},
        {"offset = 2350", "offset = 2351", "disc patch may not cross a sector boundary"},
        {"offset = 2350", "offset = 9223372036854775000", "disc patch LBA exceeds runtime index range"},
        {"{offset = 1, replace = \"ff\"}", "{offset = 0, replace = \"ffff\"}", "sparse patch fields overlap"},
        {"{offset = 1, replace = \"ff\"}", "{offset = 9223372036854775807, replace = \"ff\"}",
         "sparse patch field exceeds expected guard"},
        {"disc_user", "disc", "overlay target must be disc_raw or disc_user"},
        {"data\\\\over.bin", "..\\\\over.bin", "overlay file path is unsafe"},
        {"data\\\\over.bin", "data/empty.bin", "overlay payload is empty"},
        {"data\\\\over.bin\"", "manifest.toml\"", "overlay payload checksum failed"},
        {"resource_offset = 90", "resource_offset = 91", "overlay resource slice is out of bounds"},
        {"resource_offset = 90", "resource_offset = 9223372036854775807", "overlay resource slice is out of bounds"},
        {"enabled = false}", "enabled = false, odd = 1}", "overlay when_feature has unknown field: odd"},
        {"disc_sha256", "exe_sha256", "feature disc overlays require an exact disc_sha256 on every [[target]]"},
        {"\"host_only\"", "\"odd\"", "plugin netplay must be \"local_view\", \"input\", \"host_output\", or \"host_only\""},
        {"[[plugin]]", "[[plugin]]\nfeature = \"g\"\nid = \"two\"\n[[plugin]]",
         "feature g: a netplay = \"host_only\" plugin's feature may contribute nothing but host_only plugins"},
        {"[[plugin]]", "[[derived_disc]]\n[[plugin]]",
         "derived_disc is a legacy conversion artifact and may not be used by feature-style packages"},
    };
    for (const auto& row : rows) {
        std::string text = good;
        const size_t at = text.find(row.from);
        ASSERT_NE(at, std::string::npos) << row.from;
        text.replace(at, strlen(row.from), row.to);
        EXPECT_FALSE(read(text)) << row.from << " -> " << row.to;
        EXPECT_EQ(error, row.message) << row.from << " -> " << row.to;
    }
}

TEST_F(ManifestTest, DangerousTextsAreRefusedBeforeParsing) {
    const auto repeated = [](const std::string& text, int times) {
        std::string all;
        while (times--) all += text;
        return all;
    };
    std::string table = "x = {";
    for (int i = 0; i < 2000; i++) table += "k" + std::to_string(i) + " = 1, ";
    const struct {
        std::string text, message;
    } rows[] = {
        {"x = " + repeated("[\"]\",", 10000), "too many levels"},
        {"x = " + repeated("['''\n]''''',", 10000), "too many levels"},
        {"x = " + repeated("[\"\\\"]\",", 10000), "too many levels"},
        {"x = " + repeated("[ #]\n", 10000), "too many levels"},
        {repeated("x = {y = ", 10000), "too many levels"},
        {"x" + repeated(".x", 10000) + " = 1", "too many levels"},
        {repeated("x" + repeated(".x", 60) + " = 1\n", 2000), "too many dots in keys"},
        {table, "too many keys in one line"},
        {"x = \"\xFF\"", "not UTF-8 text"},
    };
    for (const auto& row : rows) {
        EXPECT_FALSE(read(row.text));
        EXPECT_EQ(error, row.message + "\n --> manifest.toml");
    }
    const std::string dots = "Contents " + repeated("[.", 2000); // brackets and dots mean nothing within texts
    ASSERT_TRUE(read("author = '" + dots + "'\ndescription = \"\"\"\n" + dots + "\"\"\"\"\n#" + dots + "\nconflicts = [" +
                     repeated("\"other\", ", 2000) + "\"last\"]\n" + manifest_head("a")))
        << error;
    EXPECT_EQ(package.description, dots + "\"");
    EXPECT_EQ(package.conflicts.size(), 2001u);
}

TEST_F(ManifestTest, OlderFormatsRefuseNewerFeatures) {
    const std::string head = manifest_head("a") + feature("f") + integer_option("f", "n", 0, 9, 0);
    const std::string patch = "[[patch]]\nfeature = \"f\"\ntarget = \"main_exe\"\naddress = 0\nexpected = \"00\"\n";
    const struct {
        int version;
        std::string text, message;
    } rows[] = {
        {2, patch + "replace_from = {option = \"n\", encoding = \"u8\"}", "replace_from requires format_version 2"},
        {3, "[[constraint]]", "constraints require format_version 3"},
        {4, patch + "fields = [{replace = \"01\"}]", "sparse patch fields require format_version 4"},
        {5, "[[resource]]", "resources require format_version 5"},
        {5, "[[plugin]]", "plugins require format_version 5"},
        {7, "[[requirement]]", "requirements require format_version 7"},
        {8, "[[resource]]\nfeature = \"f\"\nid = \"r\"\nlabel = \"R\"\nformat = \"psx-disc\"",
         "verified media requires format_version 8"},
        {9, "[[resource]]\nfeature = \"f\"\nid = \"r\"\nlabel = \"R\"\nhidden = true",
         "source bindings require format_version 9"},
        {11, "[[feature]]\nid = \"v\"\nname = \"V\"\nvsync = \"off\"", "feature vsync requires format_version 11"},
    };
    for (const auto& row : rows)
        for (const int version : {row.version - 1, row.version}) {
            std::string text = head + row.text;
            text.replace(0, 19, "format_version = " + std::to_string(version));
            read(text);
            EXPECT_EQ(error == row.message, version < row.version) << version << " " << row.message << ": " << error;
        }
}

TEST_F(ManifestTest, PackageWithoutFeaturesIsOneFeature) {
    folder.write("delta.bin", "d");
    const std::string disc = "[[derived_disc]]\npatch = \"delta.bin\"\npatch_sha256 = \"" + sha256_text("d") +
                             "\"\noutput_size = 1\noutput_sha256 = \"" + sha256_text("o") + "\"\n";
    ASSERT_TRUE(read(manifest_head("old") + disc)) << error;
    ASSERT_EQ(package.features.size(), 1u);
    EXPECT_EQ(package.features[0].id, "legacy");
    EXPECT_TRUE(package.features[0].legacy);
    EXPECT_EQ(package.derived_discs[0].patch, folder.path / "delta.bin");

    for (const char* table : {"requirement", "overlay", "plugin"}) {
        EXPECT_FALSE(read(manifest_head("old") + "[[" + table + "]]\n"));
        EXPECT_NE(error.find("require explicit [[feature]] ownership"), std::string::npos) << error;
    }
    EXPECT_FALSE(read("feature = []\n" + manifest_head("old")));
    EXPECT_EQ(error, "package has no [[feature]] entries");
}

TEST(ModTexts, VersionsAreOrderedAndMatched) {
    EXPECT_LT(compare_semver("1.0.0-beta", "1.0.0"), 0);
    EXPECT_LT(compare_semver("1.9.0", "1.10.0"), 0);
    EXPECT_EQ(compare_semver("01.0.0", "1.0.0"), 0);
    EXPECT_GT(compare_semver("1.2", "1.1.9"), 0); // not a version, so compared as text
    for (const char* text : {"1.2", "1.2.3.4", "1..3", "+1.0.0", "1.0.0.", "9223372036854775808.0.0", ""})
        EXPECT_FALSE(parse_semver(text).valid) << text;
    const struct {
        const char *version, *constraint;
        bool fits;
    } rows[] = {{"1.9.9", "^1.2.0", true},  {"2.0.0", "^1.2.0", false}, {"0.9.0", "^0.2.0", true},
                {"1.0.0", "1.0.0", true},   {"01.0.0", "1.0.0", false}, {"odd", "", true},
                {"1.0.0", ">=1.0.0", true}, {"1.0.0", ">1.0.0", false}, {"1.0.0", "<=0.9.0", false}};
    for (const auto& row : rows)
        EXPECT_EQ(version_satisfies(row.version, row.constraint), row.fits) << row.version << row.constraint;
}

TEST(ModTexts, InvalidNamesAndNumbersAreRefused) {
    for (const char* name : {"a", "a/b", "a/./b", "a/../b", "a\\b", "a..b/c"}) EXPECT_TRUE(safe_archive_name(name)) << name;
    for (const std::string name : {"", "/a", "\\a", "c:a", "..", "../a", "a/../../b", "..\\a", ".", "a/..", "a/", "a//"})
        EXPECT_FALSE(safe_archive_name(name)) << name;
    EXPECT_TRUE(safe_archive_name(std::string(512, 'a')));
    EXPECT_FALSE(safe_archive_name(std::string(513, 'a')));
    EXPECT_FALSE(safe_archive_name(std::string("..\0/a", 5)));
    for (const char* text : {"+7", "007", "-0", " 7", "", "7 ", "9223372036854775808"}) {
        i64 value;
        EXPECT_FALSE(parse_canonical_int64(text, value)) << text;
    }
}
