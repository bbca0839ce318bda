// Manages the packages in the mods folder: finds them, chooses among their versions, and removes them.
#include "mods/mods_local.h"

#include <fstream>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

ModPackageManager::ModPackageManager(fs::path root) { set_root(std::move(root)); }

void ModPackageManager::set_root(fs::path new_root) {
    root = std::move(new_root);
    set_game("");
    packages.clear();
    chosen = {};
    generated_defaults.clear();
}

void ModPackageManager::set_game(const std::string& name) {
    selection_file_ = name.empty() ? root / "state.toml" : root / "games" / (name + ".toml");
}

fs::path ModPackageManager::installed_root() const { return root / "installed"; }

// Returns the folders in a folder, including links to folders, sorted by name.
static std::vector<fs::path> subfolders(const fs::path& folder, std::error_code& problem) {
    std::vector<fs::path> found;
    for (fs::directory_iterator at(folder, problem), end; !problem && at != end; at.increment(problem)) {
        std::error_code ignored;
        if (at->is_directory(ignored)) found.push_back(at->path());
    }
    std::ranges::sort(found);
    return found;
}

// --- Scanning ---

bool ModPackageManager::scan(std::string* error) {
    packages.clear();
    warnings.clear();
    migrate_legacy_root();
    const bool found_ours = scan_root(root / "bundled", ModPackageOrigin::bundled, error);
    return scan_root(installed_root(), ModPackageOrigin::installed, error) && found_ours;
}

bool ModPackageManager::scan_root(const fs::path& packages_root, ModPackageOrigin origin, std::string* error) {
    std::error_code problem, closed;
    if (!fs::exists(packages_root, problem)) return true;
    for (const fs::path& id_folder : subfolders(packages_root, problem)) {
        for (const fs::path& folder : subfolders(id_folder, closed)) add_version(folder, origin);
        if (closed) warnings.push_back(id_folder.string() + ": cannot scan packages: " + closed.message());
    }
    return !problem || fail(error, packages_root.string() + ": cannot scan packages: " + problem.message());
}

void ModPackageManager::add_version(const fs::path& folder, ModPackageOrigin origin) {
    const fs::path manifest = folder / "manifest.toml";
    std::error_code ignored;
    if (!fs::exists(manifest, ignored)) return;
    ModPackage package;
    std::string problem;
    if (!read_manifest(manifest, package, &problem)) {
        warnings.push_back(problem + package.fault_place);
        return;
    }
    if (folder.parent_path().filename() != package.id || folder.filename() != package.version) {
        warnings.push_back(manifest.string() + ": package path does not match manifest id/version");
        return;
    }
    if (std::ranges::count(excluded_packages, package.id)) return;
    if (!developer_channel_available && !strip_developer_features(package)) return;
    package.origin = origin;
    packages[package.id][package.version] = std::move(package);
}

// Removes developer features, with everything that belongs to them. Returns false if no feature is left.
bool strip_developer_features(ModPackage& package) {
    std::set<std::string> gone;
    for (const ModFeature& feature : package.features)
        if (feature.channel == ModChannel::developer) gone.insert(feature.id);
    if (gone.empty()) return !package.features.empty();
    const auto strip = [&](auto&... lists) {
        (std::erase_if(lists, [&](const auto& item) { return gone.contains(item.feature); }), ...);
    };
    std::erase_if(package.features, [&](const ModFeature& feature) { return gone.contains(feature.id); });
    strip(package.options, package.constraints, package.requirements, package.patches, package.overlays, package.plugins,
          package.resources);
    return !package.features.empty();
}

// --- The old folder, "packages" ---

// Moves the folder. If it has to go to another volume, it is copied, and the copy only gets its final name once it is complete.
static bool move_folder(const fs::path& from, const fs::path& to, const fs::path& staging) {
    std::error_code problem, ignored;
    fs::create_directories(to.parent_path(), problem);
    if (problem) return false;
    fs::rename(from, to, problem);
    if (!problem) return true;
    const fs::path copy = staging / ("move-" + from.parent_path().filename().string());
    fs::remove_all(copy, ignored);
    fs::create_directories(staging, ignored);
    fs::copy(from, copy, fs::copy_options::recursive | fs::copy_options::copy_symlinks, problem);
    if (!problem) fs::rename(copy, to, problem);
    if (problem)
        fs::remove_all(copy, ignored);
    else
        fs::remove_all(from, ignored);
    return !problem;
}

static bool is_same_file(const fs::path& a, const fs::path& b) {
    using Bytes = std::istreambuf_iterator<char>;
    std::error_code problem;
    if (!fs::is_regular_file(b, problem) || fs::file_size(a, problem) != fs::file_size(b, problem) || problem) return false;
    std::ifstream in_a(a, std::ios::binary), in_b(b, std::ios::binary);
    return in_a && in_b && std::equal(Bytes(in_a), Bytes(), Bytes(in_b), Bytes());
}

// Returns whether `other` has all files of the folder, which can then be deleted.
static bool is_contained(const fs::path& folder, const fs::path& other) {
    std::error_code problem;
    for (fs::recursive_directory_iterator at(folder, problem), end; !problem && at != end; at.increment(problem))
        if (!at->is_directory(problem) && !is_same_file(at->path(), other / at->path().lexically_relative(folder)))
            return false;
    return !problem;
}

// Moves the packages out of the old folder. Any other files stay there.
void ModPackageManager::migrate_legacy_root() {
    const fs::path legacy = root / "packages";
    std::error_code problem, ignored;
    if (!fs::exists(legacy, ignored)) return;
    int failures = 0;
    for (const fs::path& id_folder : subfolders(legacy, problem)) {
        for (const fs::path& folder : subfolders(id_folder, problem)) {
            if (!fs::exists(folder / "manifest.toml", ignored)) continue;
            const fs::path name = id_folder.filename() / folder.filename(), bundled = root / "bundled" / name;
            const fs::path present = fs::exists(bundled, ignored) ? bundled : installed_root() / name;
            if (!fs::exists(present, ignored))
                failures += !move_folder(folder, present, root / ".staging");
            else if (is_contained(folder, present))
                fs::remove_all(folder, ignored);
            else
                failures++;
        }
        fs::remove(id_folder, ignored); // fails, as intended, if the folder isn't empty
        if (problem) break;
    }
    if (!fs::remove(legacy, ignored) && (failures || problem))
        warnings.push_back(legacy.string() + ": could not migrate " + std::to_string(failures) + " package version(s) to " +
                           installed_root().string() + "; the old catalog was left in place");
}

// --- Choosing ---

const ModPackage* find_selected(const ModCatalog& packages, const std::string& id, const ModSelection& selection) {
    const auto found = packages.find(id);
    if (found == packages.end()) return nullptr;
    if (!selection.version.empty()) {
        const auto pinned = found->second.find(selection.version);
        return pinned == found->second.end() ? nullptr : &pinned->second;
    }
    const ModPackage* newest = nullptr;
    for (const auto& [version, package] : found->second)
        if (!newest || compare_semver(version, newest->version) > 0) newest = &package;
    return newest;
}

const ModSelection& selection_of(const std::map<std::string, ModSelection>& selections, const std::string& id) {
    static const ModSelection untouched;
    const auto found = selections.find(id);
    return found == selections.end() ? untouched : found->second;
}

const ModPackage* ModPackageManager::selected_package(const std::string& id) const {
    return find_selected(packages, id, selection_of(chosen.packages, id));
}
const ModPackage* ModPackageManager::newest_package(const std::string& id) const { return find_selected(packages, id, {}); }

std::vector<std::string> ModPackageManager::clear_lost_pins() {
    std::vector<std::string> cleared;
    for (auto& [id, selection] : chosen.packages) {
        if (selection.version.empty() || selected_package(id) || !packages.contains(id)) continue;
        selection.version.clear();
        cleared.push_back(id);
    }
    return cleared;
}

std::vector<std::string> ModPackageManager::clear_lost_values() {
    std::vector<std::string> cleared;
    for (auto& [id, selection] : chosen.packages) {
        const ModPackage* package = selected_package(id);
        if (!package) continue;
        for (const ModOption& option : package->options) {
            const auto feature = selection.features.find(option.feature);
            auto& values = feature == selection.features.end() ? selection.values : feature->second.values;
            const auto value = values.find(option.id);
            if (value == values.end() || valid_option_value(option, value->second)) continue;
            values.erase(value);
            cleared.push_back(id + '/' + option.feature + '/' + option.id);
        }
    }
    return cleared;
}

std::vector<std::string> ModPackageManager::dormant_selections() const {
    std::vector<std::string> dormant;
    for (const auto& [id, selection] : chosen.packages) {
        const auto found = packages.find(id);
        if (found == packages.end() || found->second.empty()) dormant.push_back(id);
    }
    return dormant;
}

// --- Removing ---

bool ModPackageManager::forget_warnings(const fs::path& folder) {
    const std::string manifest = (folder / "manifest.toml").string() + ":";
    return std::erase_if(warnings, [&](const std::string& warning) { return warning.starts_with(manifest); }) != 0;
}

bool ModPackageManager::remove_damaged(const fs::path& folder, std::string* error) {
    // Every damaged package has left a warning during the scan.
    if (!forget_warnings(folder)) return fail(error, "package version is not installed");
    std::error_code problem;
    fs::remove_all(folder, problem);
    return !problem || fail(error, "cannot remove package version: " + problem.message());
}

bool ModPackageManager::remove_version(const std::string& id, const std::string& version, std::string* error) {
    std::vector<ModResolution::ImplicitFeature> implicit;
    const auto effective = effective_selections(&implicit, nullptr, nullptr);
    const ModPackage* used = find_selected(packages, id, selection_of(effective, id));
    if (used && used->version == version && has_enabled_feature(*used, selection_of(effective, id))) {
        for (const auto& feature : implicit)
            if (feature.package == id)
                return fail(error, "cannot remove a version required by " + feature.required_by_package + "/" +
                                       feature.required_by_feature);
        return fail(error, "cannot remove an active package version");
    }
    for (const auto& [other_id, versions] : packages) {
        const ModSelection& selection = selection_of(effective, other_id);
        const ModPackage* other = find_selected(packages, other_id, selection);
        if (other_id == id || !other || !has_enabled_feature(*other, selection)) continue;
        for (const ModRequirement& dependency : other->dependencies)
            if (dependency.id == id && version_satisfies(version, dependency.version))
                return fail(error, "cannot remove a version required by " + other_id);
    }
    const auto package = packages.find(id);
    if (package == packages.end() || !package->second.contains(version))
        return remove_damaged(installed_root() / id / version, error);
    const ModPackage& record = package->second.at(version);
    if (record.origin == ModPackageOrigin::bundled)
        return fail(error, "cannot remove a bundled package; it ships with the game");
    std::error_code problem;
    fs::remove_all(record.directory, problem);
    if (problem) return fail(error, "cannot remove package version: " + problem.message());
    package->second.erase(version);
    if (package->second.empty()) packages.erase(package);
    // The removed version may have hidden a bundled package with the same version.
    add_version(root / "bundled" / id / version, ModPackageOrigin::bundled);
    return true;
}

} // namespace PSXTovelV4
