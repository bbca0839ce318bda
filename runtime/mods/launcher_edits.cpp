// Changes that the player makes to the selection. Each is made at once or not at all; the plan that the pages show
// follows, the committed one doesn't.
#include "runtime/diagnostics/launch_timing.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/launcher_provider_local.h"
#include "runtime/mods/netplay_plan.h"

#include <exception>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

const char* provider_error(void*) { return mods().last_error.c_str(); }

template <typename Work> static int attempt(const Work& work) {
    std::string error;
    bool done = false;
    try {
        done = work(error);
    } catch (const std::exception& problem) {
        error = problem.what();
    }
    mods().last_error = done ? "" : error;
    return done;
}

template <typename Edit> static int edit(const Edit& change) {
    return attempt([&](std::string& error) {
        RuntimeMods& state = mods();
        if (!change(state.catalog, error)) return false;
        state.last_plan = {};
        if (!state.measured_disc.empty())
            state.last_plan = state.catalog.resolve(state.game_id, state.exe_sha256, state.disc_sha256, false);
        state.last_plan.packages.clear(); // they would be gone with the catalog's next scan
        return true;
    });
}

// --- Packages ---

int provider_install(void*, const char* archive) {
    return archive && edit([&](ModPackageManager& catalog, std::string& error) {
               std::string id, version;
               return catalog.install_archive(archive, &id, &version, &error) && catalog.scan(&error) &&
                      catalog.select_version(id, version, &error);
           });
}

int provider_remove(void*, const char* package, const char* version) {
    return package && version && edit([&](ModPackageManager& catalog, std::string& error) {
               return catalog.remove_version(package, version, &error);
           });
}

int provider_enable(void*, const char* package, int on) {
    return package && edit([&](ModPackageManager& catalog, std::string& error) {
               return catalog.set_enabled(package, on != 0, &error);
           });
}

int provider_select(void*, const char* package, const char* version) {
    return package && version && edit([&](ModPackageManager& catalog, std::string& error) {
               return catalog.select_version(package, version, &error);
           });
}

int provider_set_option(void*, const char* package, const char* option, const char* value) {
    return package && option && value && edit([&](ModPackageManager& catalog, std::string& error) {
               return catalog.set_option(package, option, value, &error);
           });
}

// --- Features ---

// It stands for its whole package.
static bool is_package(const ModPackageManager& catalog, const char* package, const char* feature) {
    const ModFeature* found = catalog.selected_feature(package, feature);
    return found && found->legacy;
}

// Before anything shows a texture pack.
static bool packs_fit(const ModPackageManager& catalog, const char* package, const char* feature, std::string& error) {
    const ModPackage* selected = catalog.selected_package(package);
    return !selected || texture_install_check(*selected, feature, &error);
}

int provider_feature_enable(void*, const char* package, const char* feature, int on) {
    return package && feature && edit([&](ModPackageManager& catalog, std::string& error) {
               if (on && !packs_fit(catalog, package, feature, error)) return false;
               return is_package(catalog, package, feature)
                          ? catalog.set_enabled(package, on != 0, &error)
                          : catalog.set_feature_enabled(package, feature, on != 0, &error);
           });
}

int provider_feature_set_option(void*, const char* package, const char* feature, const char* option,
                                const char* value) {
    return package && feature && option && value && edit([&](ModPackageManager& catalog, std::string& error) {
               if (is_package(catalog, package, feature)) return catalog.set_option(package, option, value, &error);
               const ModPackageManager before = catalog;
               if (catalog.set_feature_option(package, feature, option, value, &error) &&
                   (!catalog.feature_enabled(package, feature) || packs_fit(catalog, package, feature, error)))
                   return true;
               catalog = before;
               return false;
           });
}

int provider_feature_resource_set_path(void*, const char* package, const char* feature, const char* resource,
                                       const char* path) {
    return package && feature && resource && path && edit([&](ModPackageManager& catalog, std::string& error) {
               const ModPackageManager before = catalog;
               if (catalog.set_feature_resource_path(package, feature, resource, path, &error) &&
                   packs_fit(catalog, package, feature, error))
                   return true;
               catalog = before;
               return false;
           });
}

int provider_feature_set_quick(void*, const char* package, const char* feature, int on) {
    return package && feature && edit([&](ModPackageManager& catalog, std::string& error) {
               return catalog.set_quick_visible(package, feature, on != 0, &error);
           });
}

// --- Commits ---

int provider_commit(void*, const char* game) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::provider_commit);
    return timing.ok = attempt([&](std::string& error) { return mod_runtime_commit(game ? game : "", &error, true); });
}

int provider_commit_netplay(void*, const char* game) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::provider_netplay_commit);
    return timing.ok = attempt([&](std::string& error) {
               if (!mod_runtime_netplay_content_negotiation()) return mod_runtime_clear_for_netplay(), true;
               return mod_runtime_commit_for_netplay(game ? game : "", &error);
           });
}

} // namespace PSXTovelV4

int psx_mod_feature_enable(const char* package, const char* feature, int on) {
    return PSXTovelV4::provider_feature_enable(nullptr, package, feature, on);
}
int psx_mod_feature_set_option(const char* package, const char* feature, const char* option, const char* value) {
    return PSXTovelV4::provider_feature_set_option(nullptr, package, feature, option, value);
}
