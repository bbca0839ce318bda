// Finds the paths of features' files, and runs the preparers that make some of them.
#include "common/launch_timing.h"
#include "common/text.h"
#include "mods/mods_local.h"

namespace PSXTovelV4 {

namespace fs = std::filesystem;

// --- Paths ---

// Returns the file or folder that came with the package, or an empty path if it is missing or a link leads elsewhere.
static fs::path package_default_path(const ModPackage& package, const ModResource& resource) {
    const fs::path candidate = inside_folder(package.directory, resource.default_path);
    std::error_code problem;
    const bool fits =
        is_folder_format(resource.format) ? fs::is_directory(candidate, problem) : fs::is_regular_file(candidate, problem);
    if (!fits) return {};
    const fs::path real = fs::canonical(candidate, problem);
    if (problem) return {};
    const fs::path folder = fs::canonical(package.directory, problem);
    if (problem) return {};
    const fs::path relative = real.lexically_relative(folder);
    if (relative.empty() || relative.is_absolute() || *relative.begin() == "..") return {};
    return candidate;
}

fs::path effective_resource_path(const ModPackage& package, const ModSelection& selection, const std::string& feature_id,
                                 const std::string& resource_id, const fs::path& fallback) {
    const ModFeature* feature = find_feature(package, feature_id);
    if (!feature || feature->legacy) return {};
    const auto choice = selection.features.find(feature_id);
    if (choice != selection.features.end()) {
        const auto chosen = choice->second.resources.find(resource_id);
        if (chosen != choice->second.resources.end() && !chosen->second.empty()) return chosen->second;
    }
    const ModResource* resource = find_resource(package, feature_id, resource_id);
    if (resource && !resource->default_path.empty() && !package.directory.empty())
        return package_default_path(package, *resource);
    return fallback;
}

fs::path ModPackageManager::generated_resource_default(const std::string& id, const std::string& feature,
                                                       const std::string& resource) const {
    const auto found = generated_defaults.find({id, feature, resource});
    return found == generated_defaults.end() ? fs::path() : found->second;
}

fs::path ModPackageManager::feature_resource_path(const std::string& id, const std::string& feature,
                                                  const std::string& resource_id) const {
    const ModPackage* package = selected_package(id);
    if (!package) return {};
    const ModResource* resource = find_resource(*package, feature, resource_id);
    if (!resource || resource->shared_source.empty())
        return effective_resource_path(*package, selection_of(chosen.packages, id), feature, resource_id,
                                       generated_resource_default(id, feature, resource_id));

    const auto bound = chosen.sources.find(resource->shared_source);
    if (bound != chosen.sources.end()) return bound->second;
    for (const auto& [other_id, versions] : packages) {
        const ModPackage* other = chosen.packages.contains(other_id) ? selected_package(other_id) : nullptr;
        if (!other) continue;
        for (const ModResource& provider : other->resources) {
            if (provider.shared_source != resource->shared_source) continue;
            const fs::path path = effective_resource_path(*other, chosen.packages.at(other_id), provider.feature, provider.id,
                                                          generated_resource_default(other_id, provider.feature, provider.id));
            if (!path.empty()) return path;
        }
    }
    return {};
}

bool ModPackageManager::set_generated_feature_resource_default(const std::string& id, const std::string& feature,
                                                               const std::string& resource_id, const fs::path& relative_path,
                                                               std::string* error) {
    const ModPackage* package = selected_package(id);
    const ModResource* resource = package ? find_resource(*package, feature, resource_id) : nullptr;
    if (!resource || !resource->shared_source.empty() || relative_path.empty() || relative_path.has_root_path())
        return fail(error, "invalid generated resource default");
    for (const fs::path& part : relative_path)
        if (part.empty() || part == "." || part == "..")
            return fail(error, "generated resource default must stay relative to mods root");
    std::error_code problem;
    const fs::path path = fs::absolute(root / relative_path, problem);
    if (problem) return fail(error, problem.message());
    generated_defaults[{id, feature, resource_id}] = path;
    return true;
}

// --- Preparation ---

static ModPrepareContext prepare_context(const ModPackageManager& manager, const ModPackage& package, const ModFeature& feature,
                                         const fs::path& disc_path, const fs::path& imports_dir,
                                         const ModPackageManager::Progress& progress) {
    ModPrepareContext context{&package, feature.id, disc_path, imports_dir, manager.root.parent_path(), {}, progress};
    for (const ModResource& resource : package.resources) {
        if (resource.feature != feature.id || !resource.input_only) continue;
        const fs::path path = manager.feature_resource_path(package.id, feature.id, resource.id);
        require(!path.empty() || !resource.required, package.name + ": select " + resource.label);
        context.inputs[resource.id] = path;
    }
    return context;
}

static void run_preparer(const ModPrepareContext& context, bool alternate, std::map<std::string, fs::path>& outputs) {
    const ModPackage& package = *context.package;
    const auto& functions = media_preparers().at(package.prepare);
    const ModMediaPreparerFn& prepare = alternate ? functions.second : functions.first;
    std::string problem;
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::media_provider, package.id.c_str(),
                                 context.feature.c_str());
    timing.ok = prepare && prepare(context, outputs, problem);
    require(timing.ok, package.name + ": " + problem);
}

static void keep_outputs(const ModPackage& package, const std::string& feature, const std::map<std::string, fs::path>& outputs,
                         std::map<std::string, ModSelection>& selections) {
    for (const auto& [id, path] : outputs) {
        const ModResource* resource = find_resource(package, feature, id);
        require(resource && !resource->input_only && !resource->sha256.empty() && is_utf8(path.string()),
                "preparer returned an undeclared or unverified output");
        selections[package.id].features[feature].resources[id] = path.string();
    }
    for (const ModResource& resource : package.resources)
        require(resource.feature != feature || resource.input_only || !resource.required || outputs.contains(resource.id),
                package.name + ": preparer omitted " + resource.label);
}

bool ModPackageManager::prepare_resources(const std::string& game_id, const fs::path& disc_path, const fs::path& imports_dir,
                                          std::string* error, bool alternate, const Progress& progress) try {
    const auto go_on = [&](const std::string& message) {
        require(!progress || progress(-1.0f, message), "Preparation canceled.");
    };
    const auto effective = effective_selections(nullptr, nullptr, nullptr);
    std::map<std::string, ModSelection> prepared = chosen.packages;
    for (const auto& [id, versions] : packages) {
        const ModPackage* package = selected_package(id);
        if (!package || package->prepare.empty() || std::ranges::none_of(package->targets, [&](const ModTarget& target) {
                return target.game_id == "*" || target.game_id == game_id;
            }))
            continue;
        for (const ModFeature& feature : package->features) {
            if (!is_feature_enabled(selection_of(effective, id), feature)) continue;
            require(media_preparers().contains(package->prepare), package->name + ": media preparer is not installed");
            go_on("Preparing " + feature.name);
            std::map<std::string, fs::path> outputs;
            run_preparer(prepare_context(*this, *package, feature, disc_path, imports_dir, progress), alternate, outputs);
            keep_outputs(*package, feature.id, outputs, prepared);
        }
    }
    go_on("Verifying prepared content");
    chosen.packages = std::move(prepared);
    return true;
} catch (const std::exception& problem) {
    return fail(error, problem.what());
}

} // namespace PSXTovelV4
