// Functions of the provider that change something (launcher_edits.cpp).
#pragma once

#include "runtime/mods/mod_runtime_local.h"

namespace PSXTovelV4 {

// The launcher's records cut off long names, and pass the shortened names back. The functions below find the whole names.
enum : size_t { SHOWN_ID = 95, SHOWN_VERSION = 31 };
inline bool is_shown_as(const std::string& name, std::string_view shown, size_t room = SHOWN_ID) {
    return std::string_view(name).substr(0, room) == shown;
}
struct WholeNames {
    std::string package, feature, item; // `item` is an option or a resource
};
WholeNames whole_names(const char* package, const char* feature = "", const char* item = "");
std::string whole_version(const std::string& package, const char* version);

int provider_install(void*, const char* archive);
int provider_remove(void*, const char* package, const char* version);
int provider_enable(void*, const char* package, int on);
int provider_select(void*, const char* package, const char* version);
int provider_set_option(void*, const char* package, const char* option, const char* value);
int provider_feature_enable(void*, const char* package, const char* feature, int on);
int provider_feature_set_option(void*, const char* package, const char* feature, const char* option, const char* value);
int provider_feature_resource_set_path(void*, const char* package, const char* feature, const char* resource, const char* path);
int provider_feature_set_quick(void*, const char* package, const char* feature, int on);
int provider_commit(void*, const char* game);
int provider_commit_netplay(void*, const char* game);
const char* provider_error(void*);

} // namespace PSXTovelV4
