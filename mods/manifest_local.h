// Declarations shared by the three files that read manifests. Readers throw at the first broken rule, and the whole package is
// refused.
#pragma once

#include "common/toml_text.h"
#include "mods/mods_local.h"

namespace PSXTovelV4 {

// A table of the manifest. Keys that no reader asks for are reported to the package's author.
class Entry {
public:
    Entry(const toml::value& table, std::string name, TomlRemarks& remarks)
        : table_(table), name_(std::move(name)), remarks_(remarks) {
        table_.as_table(); // throws if it isn't a table
    }

    size_t line() const { return line_of(table_); }
    bool has(const char* key) const;
    Entry table(const char* key) const {
        has(key); // marks the key as known
        return inner(table_.at(key), key);
    }
    // Returns the tables of an array, or nothing if the key is missing. Throws if there are more than `most`.
    std::vector<Entry> rows(const char* key, size_t most) const;
    void require_known_keys(std::initializer_list<const char*> known, const char* message) const;

    // Throws if the key is missing or has another type.
    template <typename T> T get(const char* key) const {
        mark_table_known(key);
        return toml::find<T>(table_, key);
    }
    template <typename T> T optional(const char* key, T otherwise) const { return has(key) ? get<T>(key) : otherwise; }
    std::string optional(const char* key, const char* otherwise = "") const { return optional<std::string>(key, otherwise); }
    // These functions return `otherwise` if the key is missing. A value of another type is reported, and counts as missing.
    std::string fallback(const char* key, const char* otherwise = "") const {
        return is(key, &toml::value::is_string, "a string") ? get<std::string>(key) : otherwise;
    }
    i64 fallback(const char* key, i64 otherwise) const {
        return is(key, &toml::value::is_integer, "a number") ? get<i64>(key) : otherwise;
    }
    bool fallback(const char* key, bool otherwise) const {
        return is(key, &toml::value::is_boolean, "true or false") ? get<bool>(key) : otherwise;
    }

private:
    std::string label(const char* key) const { return name_.empty() ? key : name_ + '.' + key; }
    Entry inner(const toml::value& table, const char* key) const { return {table, label(key), remarks_}; }
    void mark_table_known(const char* key) const;
    bool is(const char* key, bool (toml::value::*right_type)() const noexcept, const char* should_be) const {
        if (!has(key)) return false;
        const bool is_right = (table_.at(key).*right_type)();
        if (!is_right) remarks_.report_invalid(label(key), table_.at(key), should_be);
        return is_right;
    }

    const toml::value& table_;
    std::string name_; // prefix of the keys in messages
    TomlRemarks& remarks_;
};

struct ManifestReader {
    const Entry& root;
    ModPackage& package;
    const bool has_features; // if false, everything belongs to the feature "legacy"

    void need_version(int version, const char* message) const;
    // Calls `read` for each [[key]] table. If a table breaks a rule, sets `package.fault_place` to its position.
    void each(const char* key, size_t most, const std::function<void(const Entry&)>& read) const;
    // Returns the id of the feature that an entry names. Throws `message` if the package has no such feature.
    std::string owner(const Entry& entry, const char* message) const;
};

void read_constraints(ManifestReader& manifest);
void read_requirements(ManifestReader& manifest);
void read_patches(ManifestReader& manifest);
void read_overlays(ManifestReader& manifest);
void read_plugins(ManifestReader& manifest);
void read_derived_discs(ManifestReader& manifest);
void mark_host_only_features(ModPackage& package);

// Reads the conditions of an entry from its keys "when", "when_option" and "when_value". Error messages begin with `name`.
void read_conditions(const Entry& entry, const std::vector<ModOption>& options, const std::string& feature, ModConditions& when,
                     const char* name);

inline constexpr size_t MOST_FEATURES = 1024, MOST_RULES = 1024, MOST_OPTIONS = 4096, MOST_PATCHES = 65536,
                        MOST_OVERLAYS = 4096;

} // namespace PSXTovelV4
