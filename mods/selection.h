// The player's choices for one package. The manager keeps them by package id and stores them in state.toml.
#pragma once

#include <map>
#include <string>

namespace PSXTovelV4 {

struct ModFeatureSelection {
    bool enabled = false;
    bool enabled_set = false;                     // else the manifest's default_enabled holds
    std::map<std::string, std::string> values;    // option id -> value
    std::map<std::string, std::string> resources; // resource id -> path
};

struct ModSelection {
    bool enabled = false;                      // for packages without features of their own
    std::string version;                       // empty: the newest
    std::map<std::string, std::string> values; // as `enabled`
    std::map<std::string, ModFeatureSelection> features;
};

} // namespace PSXTovelV4
