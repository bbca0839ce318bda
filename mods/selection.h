// The player's selection of mods, as in state.toml.
#pragma once

#include <filesystem>
#include <map>
#include <string>

namespace PSXTovelV4 {

struct ModFeatureSelection {
    bool enabled = false;
    bool enabled_set = false;                     // false: the manifest's default_enabled applies
    std::map<std::string, std::string> values;    // option id -> value
    std::map<std::string, std::string> resources; // resource id -> path
    bool operator==(const ModFeatureSelection&) const = default;
};

struct ModSelection {                          // of one package
    bool enabled = false;                      // for packages without features of their own
    std::string version;                       // empty: the newest
    std::map<std::string, std::string> values; // option id -> value, for the same packages
    std::map<std::string, ModFeatureSelection> features;
    bool operator==(const ModSelection&) const = default;
};

struct ModSelections {
    std::map<std::string, ModSelection> packages;         // by id; may name packages that aren't installed
    std::map<std::string, bool> quick_mods;               // "ID/FEATURE" -> shown
    std::map<std::string, std::filesystem::path> sources; // shared sources
};

} // namespace PSXTovelV4
