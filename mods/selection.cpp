// Determines which features are on and which option values apply, and changes both for the player.
#include "common/text.h"
#include "mods/mods_local.h"

namespace PSXTovelV4 {

// --- Rules for one package ---

bool is_feature_enabled(const ModSelection& selection, const ModFeature& feature) {
    if (feature.legacy) return selection.enabled;
    const auto chosen = selection.features.find(feature.id);
    const bool is_set = chosen != selection.features.end() && chosen->second.enabled_set;
    return is_set ? chosen->second.enabled : feature.default_enabled;
}

bool has_enabled_feature(const ModPackage& package, const ModSelection& selection) {
    return std::ranges::any_of(package.features,
                               [&](const ModFeature& feature) { return is_feature_enabled(selection, feature); });
}

static const std::string* stored_value(const ModSelection& selection, const ModFeature& feature, const std::string& option) {
    const std::map<std::string, std::string>* values = &selection.values;
    if (!feature.legacy) {
        const auto chosen = selection.features.find(feature.id);
        if (chosen == selection.features.end()) return nullptr;
        values = &chosen->second.values;
    }
    const auto value = values->find(option);
    return value == values->end() ? nullptr : &value->second;
}

std::string effective_option_value(const ModPackage& package, const ModSelection& selection, const std::string& feature_id,
                                   const std::string& option_id) {
    const ModFeature* feature = find_feature(package, feature_id);
    if (const std::string* value = feature ? stored_value(selection, *feature, option_id) : nullptr) return *value;
    const ModOption* option = find_option(package, feature_id, option_id);
    return option ? option->default_value : "";
}

bool conditions_match(const ModPackage& package, const ModSelection& selection, const std::string& feature,
                      const ModConditions& conditions) {
    return std::ranges::all_of(conditions, [&](const auto& condition) {
        return effective_option_value(package, selection, feature, condition.first) == condition.second;
    });
}

// --- Queries ---

static const ModFeature* feature_of(const ModPackage* package, const std::string& feature) {
    return package ? find_feature(*package, feature) : nullptr;
}

const ModFeature* ModPackageManager::selected_feature(const std::string& id, const std::string& feature) const {
    return feature_of(selected_package(id), feature);
}

bool ModPackageManager::feature_enabled(const std::string& id, const std::string& feature_id) const {
    const ModPackage* package = selected_package(id);
    const ModFeature* feature = feature_of(package, feature_id);
    return feature && is_feature_enabled(selection_of(chosen.packages, id), *feature);
}

bool ModPackageManager::quick_visible(const std::string& id, const std::string& feature_id) const {
    const auto shown = chosen.quick_mods.find(id + "/" + feature_id);
    if (shown != chosen.quick_mods.end()) return shown->second;
    const ModFeature* feature = selected_feature(id, feature_id);
    return feature && feature->quick;
}

std::string ModPackageManager::feature_option_value(const std::string& id, const std::string& feature,
                                                    const std::string& option) const {
    const ModPackage* package = selected_package(id);
    return package ? effective_option_value(*package, selection_of(chosen.packages, id), feature, option) : "";
}

std::string ModPackageManager::feature_option_value(const ModResolution& plan, const std::string& id,
                                                    const std::string& feature, const std::string& option) const {
    const ModPackage* package = selected_package(id);
    return package ? effective_option_value(*package, selection_of(plan.selections, id), feature, option) : "";
}

// --- Edits of packages without features of their own ---

static bool is_legacy(const ModPackage& package) { return package.features.size() == 1 && package.features[0].legacy; }

bool ModPackageManager::set_enabled(const std::string& id, bool on, std::string* error) {
    if (!packages.contains(id)) return fail(error, "package is not installed");
    const ModPackage* package = selected_package(id);
    if (!package) return fail(error, "package/version is not installed");
    if (!is_legacy(*package)) return fail(error, "feature-style packages must be enabled per feature");
    chosen.packages[id].enabled = on;
    return true;
}

bool ModPackageManager::set_option(const std::string& id, const std::string& option_id, const std::string& value,
                                   std::string* error) {
    const ModPackage* package = selected_package(id);
    if (!package) return fail(error, "package/version is not installed");
    if (!is_legacy(*package)) return fail(error, "feature-style package options must name a feature");
    const ModOption* option = find_option(*package, "legacy", option_id);
    if (!option) return fail(error, "unknown package option");
    if (!valid_option_value(*option, value)) return fail(error, "invalid option value");
    chosen.packages[id].values[option_id] = value;
    return true;
}

// --- Edits of every package ---

bool ModPackageManager::select_version(const std::string& id, const std::string& version, std::string* error) {
    const auto found = packages.find(id);
    if (found == packages.end() || !found->second.contains(version)) return fail(error, "package version is not installed");
    chosen.packages[id].version = version;
    return true;
}

// Replaces the package's selection with its edited copy if the package's rules allow that. Otherwise sets `error`.
static bool keep_if_valid(const ModPackage& package, const std::string& edited_feature, ModSelection& edited,
                          std::map<std::string, ModSelection>& selections, std::string* error) {
    std::string feature, message;
    if (!package_constraints_satisfied(package, edited, &feature, &message))
        return fail(error, package.id + "/" + (feature.empty() ? edited_feature : feature) + ": " + message);
    selections[package.id] = std::move(edited);
    return true;
}

bool ModPackageManager::set_feature_option(const std::string& id, const std::string& feature_id, const std::string& option_id,
                                           const std::string& value, std::string* error) {
    const ModPackage* package = selected_package(id);
    const ModFeature* feature = feature_of(package, feature_id);
    const ModOption* option = feature ? find_option(*package, feature_id, option_id) : nullptr;
    if (!option || feature->legacy) return fail(error, "unknown feature option");
    if (!valid_option_value(*option, value)) return fail(error, "invalid feature option value");
    ModSelection edited = selection_of(chosen.packages, id);
    edited.features[feature_id].values[option_id] = value;
    cascade_unsatisfied_feature_requirements(*package, edited);
    return keep_if_valid(*package, feature_id, edited, chosen.packages, error);
}

bool ModPackageManager::set_feature_enabled(const std::string& id, const std::string& feature_id, bool on, std::string* error) {
    const ModPackage* package = selected_package(id);
    const ModFeature* feature = feature_of(package, feature_id);
    if (!feature || feature->legacy) return fail(error, "unknown package feature");
    ModSelection edited = selection_of(chosen.packages, id);
    std::set<std::string> applied;
    if (on && !apply_feature_requirements(*package, edited, feature_id, applied, error)) return false;
    edited.features[feature_id].enabled = on;
    edited.features[feature_id].enabled_set = true;
    if (!on) cascade_unsatisfied_feature_requirements(*package, edited);
    return keep_if_valid(*package, feature_id, edited, chosen.packages, error);
}

bool ModPackageManager::set_feature_resource_path(const std::string& id, const std::string& feature_id,
                                                  const std::string& resource_id, const std::filesystem::path& path,
                                                  std::string* error) {
    const ModPackage* package = selected_package(id);
    const ModFeature* feature = feature_of(package, feature_id);
    const ModResource* resource = feature ? find_resource(*package, feature_id, resource_id) : nullptr;
    if (!resource || feature->legacy) return fail(error, "unknown feature resource");
    if (path.empty()) { // return to the default
        if (!resource->shared_source.empty())
            chosen.sources.erase(resource->shared_source);
        else
            chosen.packages[id].features[feature_id].resources.erase(resource_id);
        return true;
    }
    std::error_code ignored;
    if (is_folder_format(resource->format)) {
        if (!std::filesystem::is_directory(path, ignored)) return fail(error, "selected resource path is not a directory");
    } else if (!std::filesystem::is_regular_file(path, ignored)) {
        return fail(error, "selected resource path is not a file");
    }
    if (!is_utf8(path.string())) return fail(error, "selected resource path is not UTF-8 text");
    if (!resource->shared_source.empty())
        chosen.sources[resource->shared_source] = path;
    else
        chosen.packages[id].features[feature_id].resources[resource_id] = path.string();
    return true;
}

bool ModPackageManager::set_quick_visible(const std::string& id, const std::string& feature, bool visible, std::string* error) {
    const std::string key = id + "/" + feature;
    if (!selected_feature(id, feature)) return fail(error, "unknown feature: " + key);
    const auto before = chosen.quick_mods;
    chosen.quick_mods[key] = visible;
    if (save_state(error)) return true;
    chosen.quick_mods = before;
    return false;
}

} // namespace PSXTovelV4
