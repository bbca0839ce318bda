// Reading a manifest: what its three files share. The first rule that doesn't hold throws its message, and the whole
// package is refused.
#pragma once

#include "common/toml_text.h"
#include "mods/mods_local.h"

namespace PSXTovelV4 {

struct ManifestReader {
    const toml::value& root;
    ModPackage& package;
    const bool has_features; // says which feature owns what; otherwise all belongs to "legacy"

    bool has(const char* key) const { return root.contains(key); }
    void need_version(int version, const char* message) const;
    // The feature that an entry names, which has to exist.
    std::string owner(const toml::value& entry, const char* message) const;
};

void read_constraints(ManifestReader& manifest);
void read_requirements(ManifestReader& manifest);
void read_patches(ManifestReader& manifest);
void read_overlays(ManifestReader& manifest);
void read_plugins(ManifestReader& manifest);
void read_derived_discs(ManifestReader& manifest);
void mark_host_only_features(ModPackage& package);

// "when", "when_option" and "when_value" of an entry; `name` begins the messages.
void read_conditions(const toml::value& entry, const std::vector<ModOption>& options, const std::string& feature,
                     ModConditions& when, const char* name);

// --- Rules ---
// Every key of the table is in the list.
void require_known_keys(const toml::value& table, std::initializer_list<const char*> known, const char* message);

// --- Values: toml::find throws when a key is missing or holds something else ---
template <typename T> T optional(const toml::value& table, const char* key, T otherwise) {
    return table.contains(key) ? toml::find<T>(table, key) : otherwise;
}
inline std::string optional(const toml::value& table, const char* key, const char* otherwise = "") {
    return optional<std::string>(table, key, otherwise);
}
// Something else counts as missing here.
inline std::string fallback(const toml::value& table, const char* key, const char* otherwise = "") {
    return table.contains(key) && table.at(key).is_string() ? toml::get<std::string>(table.at(key)) : otherwise;
}
inline i64 fallback(const toml::value& table, const char* key, i64 otherwise) {
    return table.contains(key) && table.at(key).is_integer() ? table.at(key).as_integer() : otherwise;
}
inline bool fallback(const toml::value& table, const char* key, bool otherwise) {
    return table.contains(key) && table.at(key).is_boolean() ? table.at(key).as_boolean() : otherwise;
}
// The tables of an array, none when the key is missing. Nobody means more than `most`.
const toml::array& entries(const toml::value& table, const char* key, size_t most);

inline constexpr size_t MOST_FEATURES = 1024, MOST_RULES = 1024, MOST_OPTIONS = 4096, MOST_PATCHES = 65536,
                        MOST_OVERLAYS = 4096;

} // namespace PSXTovelV4
