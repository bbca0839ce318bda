#include "runtime/mods/launcher_provider.h"

#include "launcher/mod_provider.h"
#include "launcher/text.h"
#include "platform/drives.h"
#include "runtime/mods/launcher_provider_local.h"

#include <algorithm>
#include <set>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

// --- Filling records ---

template <size_t N> static void put(char (&to)[N], const std::string& text) { copy_text(to, text.c_str()); }

template <typename Rows> static auto row_at(const Rows& rows, int index) -> decltype(&rows[0]) {
    return index >= 0 && size_t(index) < rows.size() ? &rows[size_t(index)] : nullptr;
}

// --- The mods as the pages list them: read every frame, but rebuilt only when the catalog changes ---

namespace {

struct Listing {
    u64 edition = 0;                                   // edition of the catalog that the listing was made from
    std::map<std::string, const ModPackage*> packages; // the chosen version of each package, by the id that is shown
    std::vector<std::pair<const ModPackage*, const ModFeature*>> features; // all features of these packages
    // Packages in which something is on because another package needs it.
    std::set<std::string> needed;
};

} // namespace

static const Listing& listing() {
    static Listing s_listing;
    if (s_listing.edition == mods().edition()) return s_listing;
    const ModPackageManager& catalog = mods().catalog();
    s_listing = {};
    s_listing.edition = mods().edition();
    for (const auto& [id, versions] : catalog.packages) {
        const ModPackage* package = catalog.selected_package(id);
        if (!package) continue;
        s_listing.packages.emplace(id.substr(0, SHOWN_ID), package);
        for (const ModFeature& feature : package->features) s_listing.features.emplace_back(package, &feature);
    }
    std::vector<ModResolution::ImplicitFeature> implicit;
    catalog.effective_selections(&implicit, nullptr, nullptr);
    for (const auto& feature : implicit) s_listing.needed.insert(feature.package);
    return s_listing;
}

static const ModPackage* find_package(const char* package) {
    const auto found = listing().packages.find(package ? std::string(package).substr(0, SHOWN_ID) : "");
    return found == listing().packages.end() ? nullptr : found->second;
}

template <typename Items> static std::string whole_id(const Items& items, const std::string& shown) {
    const auto found = std::ranges::find_if(items, [&](const auto& item) { return is_shown_as(item.id, shown); });
    return found == items.end() ? shown : found->id;
}

WholeNames whole_names(const char* id, const char* feature, const char* item) {
    const ModPackage* package = find_package(id);
    if (!package) return {id, feature, item};
    const std::string name = whole_id(package->options, item);
    return {package->id, whole_id(package->features, feature), name == item ? whole_id(package->resources, item) : name};
}

std::string whole_version(const std::string& package, const char* shown) {
    const auto& packages = mods().catalog().packages;
    const auto found = packages.find(package);
    std::vector<std::string> fitting;
    if (found != packages.end())
        for (const auto& [version, record] : found->second)
            if (is_shown_as(version, shown, SHOWN_VERSION)) fitting.push_back(version);
    return fitting.size() == 1 ? fitting[0] : shown;
}

static bool is_in_use(const ModPackage& package) {
    return listing().needed.contains(package.id) || std::ranges::any_of(package.features, [&](const ModFeature& feature) {
               return mods().catalog().feature_enabled(package.id, feature.id);
           });
}

static bool is_removable(const ModPackage& package) {
    const bool is_selected = find_package(package.id.c_str()) == &package;
    return package.origin == ModPackageOrigin::installed && !(is_selected && is_in_use(package));
}

template <typename Record> static void put_author_links(const ModPackage& package, Record& out) {
    out.link_count = i32(std::min<size_t>(package.author_links.size(), MOD_AUTHOR_LINKS));
    for (int i = 0; i < out.link_count; i++) {
        put(out.links[i].name, package.author_links[size_t(i)].name);
        put(out.links[i].url, package.author_links[size_t(i)].url);
    }
}

// --- Packages and their versions ---

static int package_count(void*) { return int(mods().catalog().packages.size()); }

static int package_get(void*, int index, TovelLauncherCModPackage* out) {
    const auto& packages = mods().catalog().packages;
    if (!out || index < 0 || size_t(index) >= packages.size()) return 0;
    const ModPackage* package = find_package(std::next(packages.begin(), index)->first.c_str());
    if (!package) return 0;
    *out = {};
    put(out->id, package->id);
    put(out->version, package->version);
    put(out->name, package->name);
    put(out->author, package->author);
    put_author_links(*package, *out);
    put(out->description, package->description);
    put(out->license, package->license);
    put(out->source_name, package->source_name);
    put(out->source_url, package->source_url);
    out->any_enabled = std::ranges::any_of(package->features, [&](const ModFeature& feature) {
        return mods().catalog().feature_enabled(package->id, feature.id);
    });
    out->option_count = i32(package->options.size());
    out->removable = is_removable(*package);
    return 1;
}

static int version_count(void*, const char* id) {
    const ModPackage* package = find_package(id);
    return package ? int(mods().catalog().packages.at(package->id).size()) : 0;
}

static int version_get(void* user, const char* id, int index, TovelLauncherCModVersion* out) {
    if (!out || index < 0 || index >= version_count(user, id)) return 0;
    const ModPackage* chosen = find_package(id);
    const ModPackage& package = std::next(mods().catalog().packages.at(chosen->id).begin(), index)->second;
    *out = {};
    put(out->version, package.version);
    out->active = chosen == &package;
    out->removable = is_removable(package);
    return 1;
}

// --- Features ---

static int feature_count(void*) { return int(listing().features.size()); }

using Diagnostic = ModResolution::Diagnostic;

static bool concerns(const std::string& package, const std::string& feature, const char* shown_package,
                     const char* shown_feature) {
    return is_shown_as(package, shown_package) && is_shown_as(feature, shown_feature);
}

static std::vector<const Diagnostic*> diagnostics_of(const char* package, const char* feature) {
    std::vector<const Diagnostic*> found;
    for (const Diagnostic& d : mods().diagnostics)
        if (concerns(d.package, d.feature, package, feature) || concerns(d.other_package, d.other_feature, package, feature))
            found.push_back(&d);
    return found;
}

static std::string why_not_here(const ModPackage& package, const ModFeature& feature) {
    const std::string others = mods().game.is_known ? other_games_of(package, mods().game.id) : "";
    if (!others.empty()) return "For another game: " + others;
    const bool widens = std::ranges::any_of(package.plugins, [&](const ModPlugin& plugin) {
        return plugin.feature == feature.id && plugin.id == "psx.widescreen";
    });
    return widens && !can_recognize_gameplay(mods().game.title) ? "Not set up for this game" : "";
}

static void put_feature(const ModPackage& package, const ModFeature& feature, TovelLauncherCModFeature& out) {
    const ModPackageManager& catalog = mods().catalog();
    out = {};
    put(out.id, feature.id);
    put(out.package_id, package.id);
    put(out.package_version, package.version);
    put(out.package_name, package.name);
    put(out.name, feature.name);
    put(out.author, feature.author.empty() ? package.author : feature.author);
    put_author_links(package, out);
    put(out.description, feature.description);
    put(out.source_name, package.source_name);
    put(out.source_url, package.source_url);
    put(out.group, feature.group);
    const auto diagnostics = diagnostics_of(out.package_id, out.id);
    put(out.diagnostic, diagnostics.empty() ? why_not_here(package, feature) : mod_runtime_with_names(diagnostics[0]->message));
    out.has_diagnostic = *out.diagnostic != 0;
    out.enabled = catalog.feature_enabled(package.id, feature.id);
    out.option_count = i32(std::ranges::count(package.options, feature.id, &ModOption::feature));
    out.hidden = feature.hidden;
    out.channel = i32(feature.channel);
    out.quick = catalog.quick_visible(package.id, feature.id);
    out.vsync_off = feature.vsync_off || mod_feature_forced_vsync_off(package.id, feature.id);
}

static int feature_get(void*, int index, TovelLauncherCModFeature* out) {
    const auto* row = row_at(listing().features, index);
    if (!row || !out) return 0;
    put_feature(*row->first, *row->second, *out);
    return 1;
}

static int diagnostic_count(void*, const char* package, const char* feature) {
    return package && feature ? int(diagnostics_of(package, feature).size()) : 0;
}

static int diagnostic_get(void*, const char* package, const char* feature, int index, TovelLauncherCModDiagnostic* out) {
    constexpr i32 ERROR = 2;
    if (!package || !feature || !out) return 0;
    const auto diagnostics = diagnostics_of(package, feature);
    const auto* row = row_at(diagnostics, index);
    if (!row) return 0;
    const Diagnostic& diagnostic = **row;
    const bool is_first = concerns(diagnostic.package, diagnostic.feature, package, feature);
    *out = {};
    out->severity = ERROR;
    put(out->code, diagnostic.key);
    put(out->message, mod_runtime_with_names(diagnostic.message));
    put(out->other_package, is_first ? diagnostic.other_package : diagnostic.package);
    put(out->other_feature, is_first ? diagnostic.other_feature : diagnostic.feature);
    return 1;
}

// --- Options ---

static std::string package_option_value(const ModPackage& package, const ModOption& option) {
    const auto selection = mods().catalog().chosen.packages.find(package.id);
    if (selection == mods().catalog().chosen.packages.end()) return option.default_value;
    const auto value = selection->second.values.find(option.id);
    return value == selection->second.values.end() ? option.default_value : value->second;
}

static std::string option_value(const ModPackage& package, const ModOption& option) {
    const ModFeature* feature = find_feature(package, option.feature);
    return feature && !feature->legacy ? mods().catalog().feature_option_value(package.id, option.feature, option.id)
                                       : package_option_value(package, option);
}

static int put_option(const ModPackage& package, const ModOption& option, TovelLauncherCModOption& out) {
    out = {};
    put(out.id, option.id);
    put(out.label, option.label);
    put(out.description, option.description);
    put(out.group, option.group);
    put(out.value, option_value(package, option));
    put(out.default_value, option.default_value);
    out.kind = i32(option.type);
    out.min = option.min;
    out.max = option.max;
    out.step = option.step;
    out.choice_count = i32(option.choices.size());
    const ModOption* other = option.disabled_by.empty() ? nullptr : find_option(package, option.feature, option.disabled_by);
    out.disabled = other && option_value(package, *other) == "true";
    return 1;
}

static int put_choice(const ModOption* option, int index, TovelLauncherCModChoice* out) {
    const ModChoice* choice = option ? row_at(option->choices, index) : nullptr;
    if (!choice || !out) return 0;
    *out = {};
    put(out->value, choice->value);
    put(out->label, choice->label);
    return 1;
}

static int option_get(void*, const char* id, int index, TovelLauncherCModOption* out) {
    const ModPackage* package = find_package(id);
    const ModOption* option = package ? row_at(package->options, index) : nullptr;
    return option && out ? put_option(*package, *option, *out) : 0;
}

static int choice_get(void*, const char* id, const char* option, int index, TovelLauncherCModChoice* out) {
    const ModPackage* package = find_package(id);
    if (!package || !option) return 0;
    const auto found = std::ranges::find(package->options, whole_names(id, "", option).item, &ModOption::id);
    return put_choice(found == package->options.end() ? nullptr : &*found, index, out);
}

static int feature_option_get(void*, const char* id, const char* feature, int index, TovelLauncherCModOption* out) {
    const ModPackage* package = find_package(id);
    if (!package || !feature || !out) return 0;
    for (const ModOption& option : package->options)
        if (is_shown_as(option.feature, feature) && index-- == 0) return put_option(*package, option, *out);
    return 0;
}

static int feature_choice_get(void*, const char* id, const char* feature, const char* option, int index,
                              TovelLauncherCModChoice* out) {
    const ModPackage* package = find_package(id);
    if (!package || !feature || !option) return 0;
    const WholeNames names = whole_names(id, feature, option);
    return put_choice(find_option(*package, names.feature, names.item), index, out);
}

// --- Resources ---

static std::vector<const ModResource*> resources_of(const char* id, const char* feature) {
    std::vector<const ModResource*> found;
    const ModPackage* package = find_package(id);
    if (package && feature)
        for (const ModResource& resource : package->resources)
            if (is_shown_as(resource.feature, feature) && !resource.hidden) found.push_back(&resource);
    return found;
}

static int feature_resource_count(void*, const char* id, const char* feature) { return int(resources_of(id, feature).size()); }

static int feature_resource_get(void*, const char* id, const char* feature, int index, TovelLauncherCModResource* out) {
    const auto resources = resources_of(id, feature);
    const auto* row = row_at(resources, index);
    if (!row || !out) return 0;
    const ModResource& resource = **row;
    const fs::path path = mods().catalog().feature_resource_path(find_package(id)->id, resource.feature, resource.id);
    const bool is_folder = resource.format == "directory" || resource.format == "folder";
    std::error_code problem;
    *out = {};
    put(out->id, resource.id);
    put(out->label, resource.label);
    put(out->description, resource.description);
    put(out->path, path.string());
    put(out->patterns, resource.file_patterns);
    put(out->file_description, resource.file_description);
    put(out->kind, resource.format);
    out->required = resource.required;
    if (!path.empty() && !drive_answers(path)) {
        put(out->status, "Drive not responding");
        return 1;
    }
    out->verified = !path.empty() && (is_folder ? fs::is_directory(path, problem) : fs::is_regular_file(path, problem));
    put(out->status, out->verified ? "Selected" : path.empty() ? "Not selected" : "Selected path is missing");
    if (resource.texture_game_id.empty() || path.empty()) return 1;
    const TexturePackStatus pack = texture_pack_status(path.string(), resource.texture_game_id, false);
    out->verified = pack.fits;
    put(out->status, pack.message);
    return 1;
}

// --- Packages that can't be used ---

static int load_error_count(void*) { return int(mods().catalog().warnings.size()); }

static int load_error_get(void*, int index, TovelLauncherCModDiagnostic* out) {
    constexpr i32 ERROR = 2;
    const std::string* warning = row_at(mods().catalog().warnings, index);
    if (!warning || !out) return 0;
    const std::string root = mods().catalog().root.string() + "/";
    const size_t begin = warning->starts_with(root) ? root.size() : 0, colon = warning->find(": ", begin);
    *out = {};
    out->severity = ERROR;
    const fs::path file = warning->substr(begin, colon - begin); // path inside the mods folder
    put(out->code, file.string());
    if (colon != std::string::npos) put(out->message, warning->substr(colon + 2));
    if (file.filename() != "manifest.toml" || *file.begin() != mods().catalog().installed_root().filename()) return 1;
    put(out->other_package, file.parent_path().parent_path().filename());
    put(out->other_feature, file.parent_path().filename());
    return 1;
}

// --- The table ---

static TovelLauncherCModProvider s_provider = {
    .user_data = nullptr,
    .package_count = package_count,
    .package_get = package_get,
    .option_get = option_get,
    .choice_get = choice_get,
    .version_count = version_count,
    .version_get = version_get,
    .install = provider_install,
    .remove = provider_remove,
    .enable = provider_enable,
    .select = provider_select,
    .set_option = provider_set_option,
    .commit = provider_commit,
    .error = provider_error,
    .feature_count = feature_count,
    .feature_get = feature_get,
    .feature_option_get = feature_option_get,
    .feature_choice_get = feature_choice_get,
    .feature_enable = provider_feature_enable,
    .feature_set_option = provider_feature_set_option,
    .diagnostic_count = diagnostic_count,
    .diagnostic_get = diagnostic_get,
    .package_extension = nullptr,
    .package_file_description = nullptr,
    .commit_netplay = provider_commit_netplay,
    .feature_resource_count = feature_resource_count,
    .feature_resource_get = feature_resource_get,
    .feature_resource_set_path = provider_feature_resource_set_path,
    .load_error_count = load_error_count,
    .load_error_get = load_error_get,
    .hide_hidden_features = 0,
    // A commit may read the whole disc, so the window doesn't wait for it.
    .prepare_supported = 1,
    .prepare = nullptr,
    .prepare_revision = nullptr,
    .feature_set_quick = provider_feature_set_quick,
};

const TovelLauncherCModProvider* mod_runtime_launcher_provider() { return &s_provider; }
void mod_runtime_set_hide_hidden_features(bool hide) { s_provider.hide_hidden_features = hide; }

} // namespace PSXTovelV4
