// Turns the selection into the plan: which packages take part, and in which order.
#include "common/text.h"
#include "mods/mods_local.h"

namespace PSXTovelV4 {

using ActivePackages = std::map<std::string, const ModPackage*>;

// --- Which packages take part ---

static bool targets_game(const ModPackage& package, const std::string& game_id, const std::string& exe_sha256,
                         const std::string& disc_sha256) {
    return std::ranges::any_of(package.targets, [&](const ModTarget& target) {
        return (target.game_id == "*" || target.game_id == game_id) &&
               (target.exe_sha256.empty() || target.exe_sha256 == exe_sha256) &&
               (target.disc_sha256.empty() || target.disc_sha256 == disc_sha256);
    });
}

std::string other_games_of(const ModPackage& package, const std::string& game_id) {
    std::string games;
    for (const ModTarget& target : package.targets) {
        if (target.game_id.empty() || target.game_id == "*" || target.game_id == game_id) return "";
        games += (games.empty() ? "" : ", ") + target.game_id;
    }
    return games;
}

static std::string builtin_id(const ModPackage& package) {
    const std::string prefix = "builtin:";
    return package.resolver.starts_with(prefix) ? package.resolver.substr(prefix.size()) : "";
}

// Checks option values from state.toml; values set by edits have been checked already.
static void check_stored_values(const ModPackage& package, const ModSelection& selection, std::vector<std::string>& errors) {
    for (const ModOption& option : package.options) {
        const ModFeature* feature = find_feature(package, option.feature);
        if (!feature || !is_feature_enabled(selection, *feature)) continue;
        const auto choice = selection.features.find(feature->id);
        if (!feature->legacy && choice == selection.features.end()) continue;
        const auto& values = feature->legacy ? selection.values : choice->second.values;
        const auto value = values.find(option.id);
        if (value != values.end() && !valid_option_value(option, value->second))
            errors.push_back(package.id + "/" + feature->id + ": invalid value for " + option.id);
    }
}

static void check_package(const ModPackage& package, const ActivePackages& active,
                          const std::map<std::string, ModSelection>& selections, std::vector<std::string>& errors) {
    for (const ModRequirement& dependency : package.dependencies) {
        const auto other = active.find(dependency.id);
        if (other == active.end())
            errors.push_back(package.id + " requires enabled package " + dependency.id);
        else if (!version_satisfies(other->second->version, dependency.version))
            errors.push_back(package.id + " requires " + dependency.id + " " + dependency.version);
    }
    for (const std::string& other : package.conflicts)
        if (active.contains(other)) errors.push_back(package.id + " conflicts with " + other);
    std::string feature, reason;
    const ModSelection& selection = selection_of(selections, package.id);
    if (!package_constraints_satisfied(package, selection, &feature, &reason))
        errors.push_back(package.id + "/" + feature + ": " + reason);
    check_stored_values(package, selection, errors);
    if (package.resolver != "declarative" && !builtin_resolvers().contains(builtin_id(package)))
        errors.push_back(package.id + ": built-in resolver is unavailable: " + builtin_id(package));
}

// --- Dependencies first ---

enum class Visit { none, under_way, placed };

static void place(const ModPackage& package, const ActivePackages& active, std::map<std::string, Visit>& visits,
                  ModResolution& plan) {
    Visit& visit = visits[package.id];
    if (visit == Visit::placed) return;
    if (visit == Visit::under_way) {
        plan.errors.push_back("dependency cycle includes " + package.id);
        return;
    }
    visit = Visit::under_way;
    std::set<std::string> ids;
    for (const ModRequirement& dependency : package.dependencies) ids.insert(dependency.id);
    for (const std::string& id : ids)
        if (active.contains(id)) place(*active.at(id), active, visits, plan);
    visit = Visit::placed;
    plan.packages.push_back(&package);
}

// --- The whole plan ---

static void add_content(const ModPackage& package, const PlanContext& context, ModResolution& plan) {
    if (package.resolver == "declarative") {
        add_declared_writes(package, context, plan);
    } else {
        const ModBuiltinResolverContext seen{context.active, context.selections};
        const ModBuiltinResolverFn& resolver = builtin_resolvers().at(builtin_id(package));
        const bool done = resolver(package, selection_of(context.selections, package.id), seen, plan.writes, plan.errors);
        if (!done && plan.errors.empty()) plan.errors.push_back(package.id + ": built-in resolver failed");
    }
    add_shared_content(package, context, plan);
}

static void drop_content(ModResolution& plan) {
    plan.packages.clear();
    plan.writes.clear();
    plan.overlays.clear();
    plan.derived_discs.clear();
    plan.plugins.clear();
    plan.resources.clear();
    plan.selections.clear();
}

// Returns whether a package that doesn't fit may be left out silently, because it is meant for another game or disc.
bool ModPackageManager::may_leave_out(const ModPackage& package, const std::string& game_id) const {
    if (game_id.empty()) return true; // unknown discs run without mods made for certain games
    if (!other_games_of(package, game_id).empty()) return leaves_out_other_games;
    return game_has_several_discs ||
           (leaves_out_other_discs && !std::ranges::count(package.targets, game_id, &ModTarget::game_id));
}

ModResolution ModPackageManager::collect(const std::string& game_id, const std::string& exe_sha256,
                                         const std::string& disc_sha256, bool defer_prepared_media) const {
    ModResolution plan;
    auto effective = effective_selections(&plan.implicit_features, &plan.diagnostics, &plan.errors);
    ActivePackages active;
    for (const auto& [id, versions] : packages) {
        const ModSelection& selection = selection_of(effective, id);
        const ModPackage* package = find_selected(packages, id, selection);
        if (!package) {
            if (effective.contains(id)) plan.errors.push_back("selected package/version is not installed: " + id);
        } else if (has_enabled_feature(*package, selection)) {
            if (targets_game(*package, game_id, exe_sha256, disc_sha256))
                active[id] = package;
            else if (may_leave_out(*package, game_id))
                plan.left_out.push_back(id);
            else
                plan.errors.push_back("package does not target this game/image: " + id);
        }
    }
    for (const auto& [id, package] : active) check_package(*package, active, effective, plan.errors);
    std::map<std::string, Visit> visits;
    for (const auto& [id, package] : active) place(*package, active, visits, plan);

    if (plan.errors.empty()) {
        const PlanContext context{*this, active, effective, defer_prepared_media};
        for (const ModPackage* package : plan.packages) add_content(*package, context, plan);
    }
    plan.selections = std::move(effective);
    return plan;
}

ModResolution ModPackageManager::resolve(const std::string& game_id, const std::string& exe_sha256,
                                         const std::string& disc_sha256, bool defer_prepared_media) const {
    ModResolution plan = collect(game_id, exe_sha256, disc_sha256, defer_prepared_media);
    if (plan.errors.empty()) check_collisions(plan);
    if (!plan.errors.empty()) {
        drop_content(plan);
        return plan;
    }
    plan.fingerprint = sha256_text(canonical_resolution(plan, disc_sha256));
    plan.isolated = isolated_content(plan);
    plan.ok = true;
    return plan;
}

} // namespace PSXTovelV4
