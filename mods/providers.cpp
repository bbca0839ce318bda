#include "mods/providers.h"

namespace PSXTovelV4 {

std::map<std::string, ModBuiltinResolverFn>& builtin_resolvers() {
    static std::map<std::string, ModBuiltinResolverFn> resolvers;
    return resolvers;
}

bool mod_register_builtin_resolver(const std::string& id, ModBuiltinResolverFn resolver) {
    return valid_id(id) && resolver && builtin_resolvers().emplace(id, std::move(resolver)).second;
}

std::map<std::string, std::pair<ModMediaPreparerFn, ModMediaPreparerFn>>& media_preparers() {
    static std::map<std::string, std::pair<ModMediaPreparerFn, ModMediaPreparerFn>> preparers;
    return preparers;
}

bool mod_register_media_preparer(const std::string& id, ModMediaPreparerFn primary, ModMediaPreparerFn alternate) {
    return valid_id(id) && primary && media_preparers().emplace(id, std::pair(std::move(primary), std::move(alternate))).second;
}

} // namespace PSXTovelV4
