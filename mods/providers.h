// Code of this program that packages may name: resolvers, which work out a package's writes, and media preparers, which
// make files from what the player owns. (Plugins: mods/plugins.h)
//
// They are registered at start-up. Ids as in mods/package.h; the first registration of an id wins.
#pragma once

#include "mods/plan.h"

#include <functional>

namespace PSXTovelV4 {

struct ModBuiltinResolverContext {
    const std::map<std::string, const ModPackage*>& packages; // the active ones
    const std::map<std::string, ModSelection>& selections;
};
// Appends writes and errors; false on failure.
using ModBuiltinResolverFn = std::function<bool(const ModPackage&, const ModSelection&, const ModBuiltinResolverContext&,
                                                std::vector<ModResolution::Write>&, std::vector<std::string>&)>;
bool mod_register_builtin_resolver(const std::string& id, ModBuiltinResolverFn resolver);
std::map<std::string, ModBuiltinResolverFn>& builtin_resolvers();

struct ModPrepareContext {
    const ModPackage* package;
    std::string feature;
    std::filesystem::path disc_path;                         // the game's
    std::filesystem::path imports_dir;                       // where prepared files belong
    std::filesystem::path base_dir;                          // holds the mods folder
    std::map<std::string, std::filesystem::path> inputs;     // resource id -> path, empty when not chosen
    std::function<bool(float, const std::string&)> progress; // may be empty; false cancels
};
// Fills in the path of each resource that it has made, or sets the error and returns false.
using ModMediaPreparerFn =
    std::function<bool(const ModPrepareContext&, std::map<std::string, std::filesystem::path>&, std::string&)>;
bool mod_register_media_preparer(const std::string& id, ModMediaPreparerFn primary, ModMediaPreparerFn alternate);
std::map<std::string, std::pair<ModMediaPreparerFn, ModMediaPreparerFn>>& media_preparers();

} // namespace PSXTovelV4
