// Code of this program that packages can use by naming its id. Resolvers work out a package's writes. Media preparers make
// files from media that the player owns. Plugins, the third kind, are in mods/plugins.h.
//
// Providers are registered at start-up. Their ids follow the rules in mods/package.h. The first registration of an id wins.
#pragma once

#include "mods/plan.h"

#include <functional>

namespace PSXTovelV4 {

struct ModBuiltinResolverContext {
    const std::map<std::string, const ModPackage*>& packages; // the active packages by id
    const std::map<std::string, ModSelection>& selections;
};
// Works out a package's writes. Appends them, and any errors, to the two lists. Returns false on failure.
using ModBuiltinResolverFn = std::function<bool(const ModPackage&, const ModSelection&, const ModBuiltinResolverContext&,
                                                std::vector<ModResolution::Write>&, std::vector<std::string>&)>;
bool mod_register_builtin_resolver(const std::string& id, ModBuiltinResolverFn resolver);
std::map<std::string, ModBuiltinResolverFn>& builtin_resolvers();

struct ModPrepareContext {
    const ModPackage* package;
    std::string feature;
    std::filesystem::path disc_path;                         // the game's disc image
    std::filesystem::path imports_dir;                       // folder for the prepared files
    std::filesystem::path base_dir;                          // folder that contains the mods folder
    std::map<std::string, std::filesystem::path> inputs;     // resource id -> path; empty if the player hasn't chosen any
    std::function<bool(float, const std::string&)> progress; // may be empty; returns false to cancel
};
// Makes the files, and fills in the path of each resource that it has made. On failure, sets the error and returns false. The
// preparer must make all required resources of the feature, and only resources for which the manifest has a digest.
using ModMediaPreparerFn =
    std::function<bool(const ModPrepareContext&, std::map<std::string, std::filesystem::path>&, std::string&)>;
// `alternate` is used instead of `primary` if prepare_resources is called with `alternate` set. It may be empty.
bool mod_register_media_preparer(const std::string& id, ModMediaPreparerFn primary, ModMediaPreparerFn alternate);
std::map<std::string, std::pair<ModMediaPreparerFn, ModMediaPreparerFn>>& media_preparers();

} // namespace PSXTovelV4
