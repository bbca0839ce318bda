// The player's selection of mods, as stored in state.toml.
#pragma once

#include <filesystem>
#include <map>
#include <string>

namespace PSXTovelV4 {

struct ModFeatureSelection {
    bool enabled = false;
    bool enabled_set = false;                     // if false, the manifest's default_enabled applies
    std::map<std::string, std::string> values;    // option id -> value
    std::map<std::string, std::string> resources; // resource id -> path
    bool operator==(const ModFeatureSelection&) const = default;
};

// The player's choices for one package.
struct ModSelection {
    bool enabled = false;                      // only for packages without features of their own
    std::string version;                       // empty for the newest version
    std::map<std::string, std::string> values; // option id -> value; only for packages without features of their own
    std::map<std::string, ModFeatureSelection> features;
    bool operator==(const ModSelection&) const = default;
};

struct ModSelections {
    std::map<std::string, ModSelection> packages;         // by id; may name packages that aren't installed
    std::map<std::string, bool> quick_mods;               // "ID/FEATURE" -> whether the launcher lists it under "Quick Mods"
    std::map<std::string, std::filesystem::path> sources; // id of the shared source -> path
};

} // namespace PSXTovelV4
