#include "runtime/mods/netplay_profile.h"

#include "common/log.h"
#include "common/text.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/netplay_plan.h"
#include "runtime/netplay/lobby.h"

#include <algorithm>

static PSXModNetplayProfile s_profile;
static int s_aspect;

int psx_mod_register_netplay_profile(const PSXModNetplayProfile* profile) {
    if (s_profile.id || !profile || !profile->id || !profile->simulation_plugin) return 0;
    if (!profile->settings_package != !profile->settings_feature) return 0;
    s_profile = *profile;
    return 1;
}
const PSXModNetplayProfile* psx_mod_netplay_profile() { return s_profile.id ? &s_profile : nullptr; }
int psx_mod_netplay_is_active() { return PSXTovelV4::mods().from_profile; }
int psx_mod_netplay_rollback_supported() { return !s_profile.id || s_profile.rollback_supported; }
int psx_mod_netplay_savestates_supported() { return !psx_mod_netplay_is_active() || s_profile.savestates_supported; }
int psx_mod_netplay_requires_texture_banks() { return psx_mod_netplay_is_active() && s_profile.texture_banks_required; }

int psx_mod_netplay_set_aspect(int aspect) {
    if (aspect < 0 || aspect > int(s_profile.aspects)) return 0;
    s_aspect = aspect;
    return 1;
}
int psx_mod_netplay_aspect() { return s_aspect; }

namespace PSXTovelV4 {

namespace fs = std::filesystem;

// --- The options ---

// Sets the options to the manifest's defaults and then to the host's choices, so that none of this player's own choices remain.
static bool take_host_settings(ModPackageManager& catalog, const ModPackage& package, const PsxLobbyMatchCaps& host,
                               std::string* error) {
    const PsxLobbyModPackage& offer = host.packages[0];
    const std::string feature = s_profile.settings_feature, features = offer.features;
    if (host.package_count != 1 || package.id != offer.id || package.version != offer.version)
        return set_error(error, "Title netplay profile accepts only its declared settings package");
    if (features.find(',') != std::string::npos || features.substr(0, features.find('=')) != feature)
        return set_error(error, "Title netplay profile accepts only its declared settings feature");
    for (const ModOption& option : package.options)
        if (option.feature == feature &&
            !catalog.set_feature_option(package.id, feature, option.id, option.default_value, error))
            return false;
    return feat_csv_apply_options(catalog, package.id, feature, features, error);
}

// Writes the profile's options into the plan. `fingerprint` is empty if the profile has no options.
static bool prepare_profile_settings(ModResolution& plan, std::string& fingerprint, std::string* error) {
    RuntimeMods& state = mods();
    fingerprint.clear();
    if (!state.initialized) return set_error(error, "Title netplay settings catalog is not initialized");
    if (!s_profile.settings_package) return true;
    const std::string feature = s_profile.settings_feature;
    ModPackageManager catalog = state.catalog();
    const ModPackage* package = catalog.selected_package(s_profile.settings_package);
    if (!package || !find_feature(*package, feature))
        return set_error(error, "Title netplay settings feature is not installed");
    if (!catalog.set_feature_enabled(package->id, feature, true, error)) return false;
    const PsxLobbyMatchCaps& host = *psx_lobby_match_caps();
    if (host.valid && host.package_count > 0 && !take_host_settings(catalog, *package, host, error)) return false;

    ModSelection& selection = plan.selections[package->id];
    selection.version = package->version;
    ModFeatureSelection& chosen = selection.features[feature];
    chosen.enabled = chosen.enabled_set = true;
    for (const ModOption& option : package->options)
        if (option.feature == feature) chosen.values[option.id] = catalog.feature_option_value(package->id, feature, option.id);
    std::string text = "title-netplay-settings-1\n" + package->id + "\n" + package->version + "\n" + feature + "\n";
    for (const auto& [option, value] : chosen.values) text += option + "=" + value + "\n";
    fingerprint = sha256_text(text);
    return true;
}

bool mod_runtime_netplay_settings_fingerprint(std::string& fingerprint, std::string* error) {
    ModResolution scratch;
    if (!s_profile.settings_package) return set_error(error, "Title netplay settings offer is missing");
    return prepare_profile_settings(scratch, fingerprint, error);
}

// --- The commit ---

static bool wants_renderer(const ModResolution& plan) {
    if (!s_profile.renderer_plugin) return false;
    if (s_aspect) return true;
    if (!s_profile.renderer_option || !s_profile.renderer_value || !s_profile.settings_package) return false;
    const auto& values = plan.selections.at(s_profile.settings_package).features.at(s_profile.settings_feature).values;
    const auto chosen = values.find(s_profile.renderer_option);
    return chosen != values.end() && chosen->second == s_profile.renderer_value;
}

static bool make_profile_plan(ModResolution& plan, std::string* error) {
    if (!mods().initialized || !mod_plugin_registered(s_profile.simulation_plugin))
        return set_error(error, "Title netplay simulation plugin is not registered");
    std::string settings;
    if (!prepare_profile_settings(plan, settings, error)) return false;
    const PsxLobbyMatchCaps& host = *psx_lobby_match_caps();
    const bool is_offered = host.valid && host.package_count > 0;
    if (is_offered && settings.empty()) return set_error(error, "Title netplay profile does not accept package mod plans");
    if (is_offered && settings != host.plan_fingerprint)
        return set_error(error, "Title netplay settings fingerprint does not match the host offer");

    const auto add_plugin = [&](const char* id, bool owned) {
        ModResolution::Plugin plugin;
        plugin.id = id;
        if (owned && s_profile.settings_package) {
            plugin.package = s_profile.settings_package;
            plugin.feature = s_profile.settings_feature;
        }
        plan.plugins.push_back(plugin);
    };
    add_plugin(s_profile.simulation_plugin, true);
    if (wants_renderer(plan)) {
        if (!mod_plugin_registered(s_profile.renderer_plugin))
            return set_error(error, "Title netplay renderer plugin is not registered");
        add_plugin(s_profile.renderer_plugin, false);
    }
    plan.fingerprint = sha256_text(std::string(s_profile.id) + "\n" + s_profile.simulation_plugin + "\n" + settings + "\n");
    return plan.ok = true;
}

bool mod_runtime_commit_netplay(const fs::path& disc, std::string* error) {
    mod_runtime_clear_for_netplay();
    ModResolution plan;
    if (!make_profile_plan(plan, error)) return false;
    RuntimeMods& state = mods();
    state.measured_disc = disc;
    state.disc_sha256.clear();
    state.plan = std::move(plan);
    state.from_profile = true;
    mod_runtime_set_session_plan_fp("");
    log_error("title netplay profile %s (%s)", s_profile.id, s_profile.simulation_plugin);
    return true;
}

} // namespace PSXTovelV4
