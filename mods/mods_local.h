// Declarations shared by this module's files.
#pragma once

#include "common/types.h"
#include "mods/mod_packages.h"
#include "mods/providers.h"

#include <algorithm>
#include <optional>
#include <set>
#include <stdexcept>
#include <tuple>

namespace PSXTovelV4 {

// Throws `message` if the rule doesn't hold. The outermost function of the reader turns the exception into an error message.
inline void require(bool holds, const std::string& message) {
    if (!holds) throw std::runtime_error(message);
}
inline bool fail(std::string* error, const std::string& message) {
    if (error) *error = message;
    return false;
}

// --- Versions (texts.cpp) ---
struct SemVer {
    i64 major = 0, minor = 0, patch = 0;
    std::string prerelease;
    bool valid = false;
};
SemVer parse_semver(const std::string& text);
int compare_semver(const std::string& a, const std::string& b);
bool version_satisfies(const std::string& version, const std::string& constraint);

// --- Texts and bytes (texts.cpp) ---
bool parse_canonical_int64(const std::string& text, i64& out);
bool parse_hex_bytes(const std::string& text, std::vector<u8>& out);
bool is_digest(const std::string& text);

// --- Files (texts.cpp) ---
inline constexpr u64 LARGEST_FILE = u64(256) << 20;
bool read_file(const std::filesystem::path& path, std::vector<u8>& bytes, std::string* error);
// Returns whether a relative name stays inside the folder that it is joined to. inside_folder returns the joined path.
bool safe_archive_name(const std::string& name);
std::filesystem::path inside_folder(const std::filesystem::path& folder, const std::string& name);

// --- Package records (catalog.cpp) ---
bool strip_developer_features(ModPackage& package);

// --- A package under a selection (selection.cpp, requirements.cpp) ---
bool is_feature_enabled(const ModSelection& selection, const ModFeature& feature);
bool has_enabled_feature(const ModPackage& package, const ModSelection& selection);
std::string effective_option_value(const ModPackage& package, const ModSelection& selection, const std::string& feature,
                                   const std::string& option);
bool conditions_match(const ModPackage& package, const ModSelection& selection, const std::string& feature,
                      const ModConditions& conditions);
bool constraint_satisfied(const ModPackage& package, const ModConstraint& constraint,
                          const std::function<std::string(const std::string&)>& value_of, std::string* error);
bool runtime_constraint_satisfied(const ModPackage& package, const ModSelection& selection, const ModConstraint& constraint,
                                  std::string* error);
bool package_constraints_satisfied(const ModPackage& package, const ModSelection& selection, std::string* feature,
                                   std::string* message);
bool apply_feature_requirements(const ModPackage& package, ModSelection& selection, const std::string& feature,
                                std::set<std::string>& applied, std::string* error);
void cascade_unsatisfied_feature_requirements(const ModPackage& package, ModSelection& selection);

using ModCatalog = std::map<std::string, std::map<std::string, ModPackage>>;
const ModPackage* find_selected(const ModCatalog& packages, const std::string& id, const ModSelection& selection);
// Returns a package's selection, or an empty one if the map has none.
const ModSelection& selection_of(const std::map<std::string, ModSelection>& selections, const std::string& id);

// --- Resources (resources.cpp, media.cpp) ---
inline bool is_folder_format(const std::string& format) { return format == "directory" || format == "folder"; }
std::filesystem::path effective_resource_path(const ModPackage& package, const ModSelection& selection,
                                              const std::string& feature, const std::string& resource,
                                              const std::filesystem::path& fallback);
inline constexpr u64 LARGEST_MEDIUM = u64(512) << 20;
// Loads one of the player's media files completely, in the layout that digests are made from, and checks its size and digest.
bool load_mod_media(const std::filesystem::path& path, const std::string& format, u64 size, const std::string& sha256,
                    std::shared_ptr<const std::vector<u8>>& out, std::string* error);

// --- The plan (plan_content.cpp, collisions.cpp, plan_text.cpp) ---
struct PlanContext {
    const ModPackageManager& manager;
    const std::map<std::string, const ModPackage*>& active; // the active packages by id
    const std::map<std::string, ModSelection>& selections;
    bool defer_prepared_media;
};
// Adds the patches and derived discs of a package without a resolver of its own.
void add_declared_writes(const ModPackage& package, const PlanContext& context, ModResolution& plan);
// Adds the overlays, plugins and resources of any package.
void add_shared_content(const ModPackage& package, const PlanContext& context, ModResolution& plan);
void check_collisions(ModResolution& plan);
std::string canonical_resolution(const ModResolution& plan, const std::string& source_disc);
std::string isolated_content(const ModResolution& plan);

// --- Archives (archive.cpp) ---
bool inflate_deflate(const u8* data, u64 size, u64 expected_size, std::vector<u8>& out);

} // namespace PSXTovelV4
