// Carries out the player's changes to the selection. Each change is made completely or not at all. The messages on the
// launcher's pages are updated at once, but the committed plan doesn't change.
#include "common/launch_timing.h"
#include "platform/drives.h"
#include "runtime/include/plugin_api.h"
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
    mods().last_error = done ? "" : mod_runtime_with_names(error);
    return done;
}

std::vector<ModResolution::Diagnostic> conflicts_in_selection() {
    const RuntimeMods& state = mods();
    const auto preview = [&](const ModPackageManager& catalog) {
        return catalog.resolve(state.game.id, state.exe_sha256, state.disc_sha256, true).diagnostics;
    };
    const std::vector<ModResolution::Diagnostic> found = preview(state.catalog());
    if (found.empty()) return found; // the disc, which may be slow, isn't read after every edit
    ModPackageManager rest = state.catalog();
    for (const FeatureKey& feature : features_of_other_discs(state.measured_disc)) switch_off(rest, feature);
    return preview(rest);
}

template <typename Edit> static int edit(const Edit& change) {
    return attempt([&](std::string& error) {
        RuntimeMods& state = mods();
        const bool changed = change(state.change_catalog(), error);
        // This is called again because looking up names has cached a listing of the old catalog.
        state.change_catalog();
        if (!changed) return false;
        std::string ignored;
        // During a session, the player's own selection gets the same change.
        with_waiting_selection([&](ModPackageManager& catalog) { change(catalog, ignored); });
        state.diagnostics.clear();
        if (!state.measured_disc.empty()) state.diagnostics = conflicts_in_selection();
        return true;
    });
}

// --- Packages ---

static bool choose_version(ModPackageManager& catalog, const std::string& id, const std::string& version, std::string& error) {
    if (!catalog.select_version(id, version, &error)) return false;
    forget_lost_choices(catalog); // the new version may have other options
    return true;
}

int provider_install(void*, const char* archive) {
    return archive && edit([&](ModPackageManager& catalog, std::string& error) {
               std::string id, version;
               return catalog.install_archive(archive, &id, &version, &error) && choose_version(catalog, id, version, error);
           });
}

int provider_remove(void*, const char* package, const char* version) {
    return package && version && edit([&](ModPackageManager& catalog, std::string& error) {
               const std::string id = whole_names(package).package;
               if (!catalog.remove_version(id, whole_version(id, version), &error)) return false;
               forget_lost_choices(catalog);
               return true;
           });
}

int provider_enable(void*, const char* package, int on) {
    return package && edit([&](ModPackageManager& catalog, std::string& error) {
               return catalog.set_enabled(whole_names(package).package, on != 0, &error);
           });
}

int provider_select(void*, const char* package, const char* version) {
    return package && version && edit([&](ModPackageManager& catalog, std::string& error) {
               const std::string id = whole_names(package).package;
               return choose_version(catalog, id, whole_version(id, version), error);
           });
}

int provider_set_option(void*, const char* package, const char* option, const char* value) {
    return package && option && value && edit([&](ModPackageManager& catalog, std::string& error) {
               const WholeNames names = whole_names(package, "", option);
               return catalog.set_option(names.package, names.item, value, &error);
           });
}

// --- Features ---

// Returns whether the feature represents its whole package.
static bool is_package(const ModPackageManager& catalog, const WholeNames& names) {
    const ModFeature* found = catalog.selected_feature(names.package, names.feature);
    return found && found->legacy;
}

int provider_feature_enable(void*, const char* package, const char* feature, int on) {
    return package && feature && edit([&](ModPackageManager& catalog, std::string& error) {
               const WholeNames names = whole_names(package, feature);
               if (is_package(catalog, names)) return catalog.set_enabled(names.package, on != 0, &error);
               return (!on || texture_packs_fit(names.package, names.feature, {}, &error)) &&
                      catalog.set_feature_enabled(names.package, names.feature, on != 0, &error);
           });
}

int provider_feature_set_option(void*, const char* package, const char* feature, const char* option, const char* value) {
    return package && feature && option && value && edit([&](ModPackageManager& catalog, std::string& error) {
               const WholeNames names = whole_names(package, feature, option);
               if (is_package(catalog, names)) return catalog.set_option(names.package, names.item, value, &error);
               const bool shows_pack = names.item == "replacements" && std::string_view(value) == "true" &&
                                       catalog.feature_enabled(names.package, names.feature);
               return (!shows_pack || texture_packs_fit(names.package, names.feature, {.shown = true}, &error)) &&
                      catalog.set_feature_option(names.package, names.feature, names.item, value, &error);
           });
}

int provider_feature_resource_set_path(void*, const char* package, const char* feature, const char* resource,
                                       const char* path) {
    return package && feature && resource && path && edit([&](ModPackageManager& catalog, std::string& error) {
               const WholeNames names = whole_names(package, feature, resource);
               return (!*path || texture_packs_fit(names.package, names.feature, {names.item, path}, &error)) &&
                      catalog.set_feature_resource_path(names.package, names.feature, names.item, path, &error);
           });
}

int provider_feature_set_quick(void*, const char* package, const char* feature, int on) {
    return package && feature && edit([&](ModPackageManager& catalog, std::string& error) {
               const WholeNames names = whole_names(package, feature);
               return catalog.set_quick_visible(names.package, names.feature, on != 0, &error);
           });
}

// --- Commits ---

int provider_commit(void*, const char* game) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::provider_commit);
    drives_may_sleep(true);
    timing.ok = attempt([&](std::string& error) { return mod_runtime_prepare_for_launcher(game ? game : "", &error, {}); });
    drives_may_sleep(false);
    return timing.ok;
}

int provider_commit_netplay(void*, const char* game) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::provider_netplay_commit);
    return timing.ok = attempt([&](std::string& error) {
               if (!psx_mod_netplay_profile() && !mod_runtime_netplay_content_negotiation()) {
                   mod_runtime_clear_for_netplay();
                   return true;
               }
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
