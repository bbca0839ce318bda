// Fuzz targets for mod packages: manifests with the settings that they define, and archives to install.
#include "tests/fuzz/fuzz.h"
#include "tests/mod_rig.h"

// --- Manifests ---

static std::vector<std::string> manifest_seeds() {
    // These have 1000 levels, because all closing brackets are in strings or comments.
    std::string deep[2] = {"x = ", "x = "};
    for (int i = 0; i < 1000; i++) deep[0] += "[\"]\",", deep[1] += "[ #]\n";
    return {full_manifest(), deep[0], deep[1],
            manifest_head("old") + "[[option]]\nid = \"o\"\nlabel = \"O\"\ntype = \"boolean\"\n"};
}

static void take_manifest(std::span<const u8> input) {
    static const TempFolder folder;
    static const auto payload = folder.write("data/over.bin", OVERLAY_BYTES);
    ModPackage package;
    if (!ModPackageManager::read_manifest(folder.write("manifest.toml", as_string(input)), package, nullptr)) return;
    ModPackageManager manager(folder.path);
    manager.packages[package.id][package.version] = package;
    manager.set_enabled(package.id, true, nullptr);
    for (const ModFeature& feature : package.features) manager.set_feature_enabled(package.id, feature.id, true, nullptr);
    for (const ModOption& option : package.options)
        manager.set_feature_option(package.id, option.feature, option.id, std::to_string(option.max), nullptr);
    const std::string disc = package.targets[0].disc_sha256;
    const ModResolution plan = manager.resolve(package.targets[0].game_id, package.targets[0].exe_sha256, disc, true);
    if (plan.ok != plan.errors.empty()) abort();
    if (!manager.save_state(nullptr) || !manager.load_state(nullptr)) abort(); // we must be able to read our own output
}

// --- Archives ---

static std::vector<std::string> archive_seeds() {
    const std::vector<ZipFile> files = {{"manifest.toml", manifest_head("pack")}, {"data/", ""}, {"data/file", "some data"}};
    std::vector<ZipFile> stored = files;
    for (ZipFile& file : stored) file.deflate = false;
    return {zip(files), zip(stored)};
}

// Checksums stop random damage but not an attacker, so the fuzzer recomputes them.
static void mend_checksums(std::string& archive) {
    for (size_t at = 0; (at = archive.find("PK\1\2", at)) != std::string::npos && archive.size() - at >= 46; at += 4) {
        const u64 local = load_le32(&archive[at + 42]), size = load_le32(&archive[at + 24]);
        if (local + 30 > archive.size()) continue;
        const u64 data = local + 30 + load_le16(&archive[local + 26]) + load_le16(&archive[local + 28]);
        if (data + size <= archive.size()) store_le32(&archive[at + 16], crc32_compute(&archive[data], size));
    }
}

static void take_archive(std::span<const u8> input) {
    std::string archive = as_string(input);
    if (input.size() % 2) mend_checksums(archive);
    const TempFolder folder;
    const auto path = folder.write("a.zip", archive);
    ModPackageManager manager(folder.path / "mods");
    std::string id, version;
    const bool installed = manager.install_archive(path, &id, &version, nullptr);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.path)) {
        const std::string name = entry.path().lexically_relative(folder.path).string() + "/";
        const std::string home = "mods/installed/" + id + "/" + version + "/";
        if (name == "a.zip/" || name == "mods/" || name == "mods/.staging/") continue;
        if (!installed || !(name.starts_with(home) || home.starts_with(name))) abort(); // written outside of the mod's folder
    }
}

static const FuzzTarget s_targets[] = {{"manifest", manifest_seeds, take_manifest}, {"archive", archive_seeds, take_archive}};
const FuzzTargets MOD_TARGETS = s_targets;
