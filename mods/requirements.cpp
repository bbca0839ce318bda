// Checks and applies what features require: option values, and other features of the same package or of other packages.
#include "mods/mods_local.h"

namespace PSXTovelV4 {

// --- Constraints ---

static std::string label_of(const ModPackage& package, const std::string& feature, const std::string& id) {
    const ModOption* option = find_option(package, feature, id);
    return option ? option->label : id;
}

bool constraint_satisfied(const ModPackage& package, const ModConstraint& constraint,
                          const std::function<std::string(const std::string&)>& value_of, std::string* error) {
    if (constraint.kind != ModConstraintKind::ordered_integer) return false;
    const bool rising = constraint.direction == ModConstraintDirection::nondecreasing;
    for (size_t i = 1; i < constraint.options.size(); i++) {
        const std::string &first = constraint.options[i - 1], &second = constraint.options[i];
        i64 a, b;
        if (!parse_canonical_int64(value_of(first), a) || !parse_canonical_int64(value_of(second), b))
            return fail(error, "constraint references a non-integer value");
        if (rising ? a > b : a < b)
            return fail(error, label_of(package, constraint.feature, first) +
                                   (rising ? " must be less than or equal to " : " must be greater than or equal to ") +
                                   label_of(package, constraint.feature, second));
    }
    return true;
}

static bool needed_feature_ready(const ModPackage& package, const ModSelection& selection, const ModConstraint& constraint,
                                 std::string* error) {
    const std::string& id = constraint.requires_feature;
    const ModFeature* feature = find_feature(package, id);
    const std::string label = feature && !feature->name.empty() ? feature->name : id;
    if (!feature || !is_feature_enabled(selection, *feature)) return fail(error, "requires " + label + " to be enabled");
    const std::string& option = constraint.requires_option;
    if (option.empty() || effective_option_value(package, selection, id, option) == constraint.requires_value) return true;
    const std::string option_label = label_of(package, id, option);
    return fail(error,
                "requires " + label + " " + (option_label.empty() ? option : option_label) + " = " + constraint.requires_value);
}

bool runtime_constraint_satisfied(const ModPackage& package, const ModSelection& selection, const ModConstraint& constraint,
                                  std::string* error) {
    const ModFeature* owner = find_feature(package, constraint.feature);
    if (!owner || !is_feature_enabled(selection, *owner)) return true;
    switch (constraint.kind) {
    case ModConstraintKind::ordered_integer:
        return constraint_satisfied(
            package, constraint,
            [&](const std::string& id) { return effective_option_value(package, selection, constraint.feature, id); }, error);
    case ModConstraintKind::requires_feature: return needed_feature_ready(package, selection, constraint, error);
    }
    return fail(error, "unsupported constraint kind");
}

bool package_constraints_satisfied(const ModPackage& package, const ModSelection& selection, std::string* feature,
                                   std::string* message) {
    for (const ModConstraint& constraint : package.constraints) {
        std::string why;
        if (runtime_constraint_satisfied(package, selection, constraint, &why)) continue;
        *feature = constraint.feature;
        *message = why;
        return false;
    }
    return true;
}

// --- Within a package ---

// Switches on what the feature needs. `applied` holds the features already visited, so that each is handled once, even with
// circular requirements.
bool apply_feature_requirements(const ModPackage& package, ModSelection& selection, const std::string& feature,
                                std::set<std::string>& applied, std::string* error) {
    if (!applied.insert(feature).second) return true;
    for (const ModConstraint& constraint : package.constraints) {
        if (constraint.kind != ModConstraintKind::requires_feature || constraint.feature != feature) continue;
        const ModFeature* needed = find_feature(package, constraint.requires_feature);
        if (!needed || needed->legacy) return fail(error, feature + ": has an invalid feature requirement");
        ModFeatureSelection& choice = selection.features[needed->id];
        choice.enabled = choice.enabled_set = true;
        if (!constraint.requires_option.empty()) choice.values[constraint.requires_option] = constraint.requires_value;
        if (!apply_feature_requirements(package, selection, needed->id, applied, error)) return false;
    }
    return true;
}

// Switches off features whose requirements aren't met, until nothing more changes.
void cascade_unsatisfied_feature_requirements(const ModPackage& package, ModSelection& selection) {
    for (bool changed = true; changed;) {
        changed = false;
        for (const ModConstraint& constraint : package.constraints) {
            if (constraint.kind != ModConstraintKind::requires_feature) continue;
            const ModFeature* owner = find_feature(package, constraint.feature);
            if (!owner || owner->legacy || runtime_constraint_satisfied(package, selection, constraint, nullptr)) continue;
            selection.features[owner->id].enabled = false;
            selection.features[owner->id].enabled_set = true;
            changed = true;
        }
    }
}

// --- Between packages ---

namespace {

struct Outputs {
    std::vector<ModResolution::ImplicitFeature>* implicit_features;
    std::vector<ModResolution::Diagnostic>* diagnostics;
    std::vector<std::string>* errors;
};

} // namespace

static void report_requirement_failure(const std::string& package, const ModFeatureRequirement& requirement,
                                       const std::string& reason, const Outputs& to) {
    const std::string needed = requirement.package + "/" + requirement.requires_feature;
    const std::string message = package + "/" + requirement.feature + " requires " + needed + ", but " + reason;
    if (to.errors) to.errors->push_back(message);
    if (to.diagnostics)
        to.diagnostics->push_back({message, "requirement:" + needed, package, requirement.feature, requirement.package,
                                   requirement.requires_feature});
}

// Switches the required feature on. Returns true if that changed something. Otherwise `reason` may contain the problem.
static bool satisfy(const ModCatalog& packages, const ModFeatureRequirement& requirement,
                    std::map<std::string, ModSelection>& selections, std::string& reason) {
    const std::string &id = requirement.package, &feature_id = requirement.requires_feature;
    const auto versions = packages.find(id);
    if (versions == packages.end() || versions->second.empty())
        return fail(&reason, "package " + id + " is not in this build's mod catalog");
    const ModSelection& before = selection_of(selections, id);
    const ModPackage* package = find_selected(packages, id, before);
    if (!package) return fail(&reason, "the selected version of " + id + " is not installed");
    if (!version_satisfies(package->version, requirement.version))
        return fail(&reason, id + " " + package->version + " does not satisfy " + requirement.version);
    const ModFeature* feature = find_feature(*package, feature_id);
    if (!feature || feature->legacy) return fail(&reason, id + " " + package->version + " has no feature " + feature_id);
    if (is_feature_enabled(before, *feature)) return false;
    ModSelection after = before;
    after.features[feature_id].enabled = after.features[feature_id].enabled_set = true;
    std::set<std::string> applied;
    if (!apply_feature_requirements(*package, after, feature_id, applied, &reason)) return false;
    selections[id] = std::move(after);
    return true;
}

std::map<std::string, ModSelection>
ModPackageManager::effective_selections(std::vector<ModResolution::ImplicitFeature>* implicit_features,
                                        std::vector<ModResolution::Diagnostic>* diagnostics,
                                        std::vector<std::string>* errors) const {
    const Outputs to{implicit_features, diagnostics, errors};
    std::map<std::string, ModSelection> effective = chosen.packages;
    std::set<const ModFeatureRequirement*> processed;
    for (bool changed = true; changed;) {
        changed = false;
        for (const auto& [id, versions] : packages) {
            const ModPackage* package = find_selected(packages, id, selection_of(effective, id));
            if (!package) continue;
            for (const ModFeatureRequirement& requirement : package->requirements) {
                const ModSelection& selection = selection_of(effective, id);
                const ModFeature* owner = find_feature(*package, requirement.feature);
                if (!owner || !is_feature_enabled(selection, *owner) ||
                    !conditions_match(*package, selection, requirement.feature, requirement.when) ||
                    !processed.insert(&requirement).second)
                    continue;
                std::string reason;
                if (satisfy(packages, requirement, effective, reason)) {
                    changed = true;
                    if (to.implicit_features)
                        to.implicit_features->push_back(
                            {requirement.package, requirement.requires_feature, id, requirement.feature});
                } else if (!reason.empty()) {
                    report_requirement_failure(id, requirement, reason, to);
                }
            }
        }
    }
    return effective;
}

bool ModPackageManager::feature_implicitly_enabled(const std::string& id, const std::string& feature) const {
    if (feature_enabled(id, feature)) return false;
    std::vector<ModResolution::ImplicitFeature> implicit;
    effective_selections(&implicit, nullptr, nullptr);
    return std::ranges::any_of(implicit, [&](const auto& found) { return found.package == id && found.feature == feature; });
}

} // namespace PSXTovelV4
