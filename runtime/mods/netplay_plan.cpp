#include "runtime/mods/netplay_plan.h"

#include "common/log.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/netplay_profile.h"
#include "runtime/netplay/lobby.h"

#include <algorithm>
#include <map>
#include <optional>
#include <sstream>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

static bool s_negotiates;
static std::string s_session_plan_fp;
// The player's own selection, while a session uses another one.
static std::optional<ModSelections> s_own_selection;

bool with_waiting_selection(const std::function<void(ModPackageManager&)>& work) {
    if (!s_own_selection) return false;
    struct Exchange {
        ModSelections& in_force = mods().change_catalog().chosen;
        Exchange() { std::swap(in_force, *s_own_selection); }
        ~Exchange() { std::swap(in_force, *s_own_selection); }
    } const exchange;
    work(mods().change_catalog());
    return true;
}

void mod_runtime_set_netplay_content_negotiation(bool on) { s_negotiates = on; }
bool mod_runtime_netplay_content_negotiation() { return s_negotiates; }

// --- Fingerprints ---

void mod_runtime_set_session_plan_fp(const std::string& fingerprint) { s_session_plan_fp = fingerprint; }
std::string mod_runtime_session_plan_fp() { return s_session_plan_fp; }

std::string mod_runtime_plan_fingerprint_portable() {
    const RuntimeMods& state = mods();
    if (!state.initialized) return "";
    // The lobby's host offers the plan before anything is committed. The fingerprint includes the disc's digest.
    const bool is_measured = !state.measured_disc.empty() && !state.disc_sha256.empty();
    if (!is_measured && !state.chosen_disc.empty()) measure_disc(state.chosen_disc, true, nullptr);
    const ModResolution plan = state.catalog().resolve(state.game.id, state.exe_sha256, state.disc_sha256, false);
    // If the plan uses the player's own files, other players can't have the same plan, because the files' content isn't known.
    const bool is_portable = std::ranges::none_of(plan.resources, [](const auto& resource) { return resource.sha256.empty(); });
    return plan.ok && is_portable ? plan.fingerprint : "";
}

bool mod_runtime_verify_session_plan_fp(std::string* error) {
    constexpr size_t SHOWN = 16;
    if (s_session_plan_fp.empty()) return true;
    const std::string here = mod_runtime_plan_fingerprint_portable();
    if (here == s_session_plan_fp) return true;
    std::string text = "this machine resolves the session's mods differently from the host";
    if (!here.empty()) text += " (host " + s_session_plan_fp.substr(0, SHOWN) + ", here " + here.substr(0, SHOWN) + ")";
    return set_error(error, text);
}

// --- The host's selection, with features as "a,b=option~value+option~value" ---

static std::vector<std::string> split(const std::string& text, char separator) {
    std::vector<std::string> parts;
    std::istringstream in(text);
    for (std::string part; std::getline(in, part, separator);)
        if (!part.empty()) parts.push_back(part);
    return parts;
}

static std::string name_of(const std::string& token) { return token.substr(0, token.find('=')); }

static bool feat_csv_wants(const std::string& features, const std::string& id) {
    const std::vector<std::string> tokens = split(features, ',');
    return std::ranges::any_of(tokens, [&](const std::string& token) { return name_of(token) == id; });
}

bool feat_csv_apply_options(ModPackageManager& catalog, const std::string& package, const std::string& feature,
                            const std::string& features, std::string* error) {
    for (const std::string& token : split(features, ',')) {
        const size_t equals = token.find('=');
        if (name_of(token) != feature || equals == std::string::npos) continue;
        for (const std::string& item : split(token.substr(equals + 1), '+')) {
            const size_t tilde = item.find('~');
            if (tilde == 0 || tilde == std::string::npos)
                return set_error(error, package + "/" + feature + ": malformed option in netplay mod plan");
            std::string why;
            if (!catalog.set_feature_option(package, feature, item.substr(0, tilde), item.substr(tilde + 1), &why))
                return set_error(error, why.empty()
                                            ? package + "/" + feature + ": unsupported netplay option " + item.substr(0, tilde)
                                            : why);
        }
    }
    return true;
}

static bool select_host_package(ModPackageManager& catalog, const PsxLobbyModPackage& wanted, std::string* error) {
    const std::string id = wanted.id;
    if (*wanted.version && !catalog.select_version(id, wanted.version, error))
        return set_error(error, id + " " + wanted.version + " is not installed");
    const ModPackage* package = catalog.selected_package(id);
    if (!package) return set_error(error, id + " is not installed");
    if (package->features.size() == 1 && package->features[0].legacy) return catalog.set_enabled(id, true, error);
    for (const std::string& token : split(wanted.features, ','))
        if (!find_feature(*package, name_of(token)))
            return set_error(error, id + ": unknown netplay feature " + name_of(token));
    for (const ModFeature& feature : package->features) {
        const bool wants = feat_csv_wants(wanted.features, feature.id);
        if (!catalog.set_feature_enabled(id, feature.id, wants, error) && wants) return false;
        if (wants && !feat_csv_apply_options(catalog, id, feature.id, wanted.features, error)) return false;
    }
    return true;
}

void switch_off(ModPackageManager& catalog, const FeatureKey& key) {
    const ModFeature* feature = catalog.selected_feature(key.first, key.second);
    if (feature && feature->legacy)
        catalog.set_enabled(key.first, false, nullptr);
    else
        catalog.set_feature_enabled(key.first, key.second, false, nullptr);
}

static void switch_all_off(ModPackageManager& catalog) {
    for (const auto& [id, versions] : catalog.packages) {
        const ModPackage* package = catalog.selected_package(id);
        if (!package) continue;
        for (const ModFeature& feature : package->features) switch_off(catalog, {id, feature.id});
    }
}

static bool select_host_plan(ModPackageManager& catalog, const PsxLobbyMatchCaps& host, std::string* error) {
    if (!*host.plan_fingerprint) return set_error(error, "Netplay mod plan is missing its fingerprint.");
    switch_all_off(catalog);
    for (i32 i = 0; i < host.package_count; i++)
        if (*host.packages[i].id && !select_host_package(catalog, host.packages[i], error)) return false;
    return true;
}

// --- Commits ---

static bool commit_host_plan(const fs::path& disc, const PsxLobbyMatchCaps& host, std::string* error) {
    if (!select_host_plan(mods().change_catalog(), host, error)) return false;
    s_session_plan_fp = host.plan_fingerprint;
    return mod_runtime_commit(disc, error, false); // the commit also compares the fingerprints
}

static bool commit_own_plan(const fs::path& disc, std::string* error) {
    constexpr size_t DIGITS = 64;
    s_session_plan_fp.clear();
    if (!mod_runtime_commit(disc, error, false)) return false;
    s_session_plan_fp = mod_runtime_plan_fingerprint_portable();
    return s_session_plan_fp.size() == DIGITS || set_error(error, "LAN mods did not produce a verified content fingerprint.");
}

bool mod_runtime_commit_for_netplay(const fs::path& disc, std::string* error) {
    if (psx_mod_netplay_profile()) return mod_runtime_commit_netplay(disc, error);
    const PsxLobbyMatchCaps& host = *psx_lobby_match_caps();
    if (!mods().initialized || (host.valid && host.package_count <= 0)) {
        s_session_plan_fp.clear();
        return mod_runtime_commit_netplay_view(disc, error);
    }
    ModSelections before = mods().catalog().chosen;
    const std::string fingerprint = s_session_plan_fp;
    if (host.valid ? commit_host_plan(disc, host, error) : commit_own_plan(disc, error)) {
        if (!s_own_selection) s_own_selection = std::move(before);
        return true;
    }
    mods().change_catalog().chosen = std::move(before);
    s_session_plan_fp = fingerprint;
    return false;
}

// --- This player's own view ---

static bool has_role(const ModResolution::Plugin& plugin) {
    return plugin.local_view || plugin.input || plugin.host_output || plugin.host_only;
}

bool mod_runtime_changes_game() {
    const ModResolution& plan = mods().plan;
    const bool changes_bytes = !plan.writes.empty() || !plan.overlays.empty() || !plan.derived_discs.empty();
    return has_plan() && (changes_bytes || !std::ranges::all_of(plan.plugins, has_role));
}

// Returns the features that don't change the game. All effects of such a feature come from plugins that have a role (has_role).
static std::vector<FeatureKey> view_features(const ModResolution& plan) {
    std::map<FeatureKey, bool> harmless;
    const auto note = [&](const auto& item, bool good) {
        bool& all_good = harmless.try_emplace({item.package, item.feature}, true).first->second;
        all_good = all_good && good;
    };
    for (const auto& plugin : plan.plugins) note(plugin, has_role(plugin));
    for (const auto& write : plan.writes) note(write, false);
    for (const auto& overlay : plan.overlays) note(overlay, false);
    std::vector<FeatureKey> found;
    for (const auto& feature : harmless) {
        const auto changes_disc = [&](const auto& disc) { return disc.package == feature.first.first; };
        if (feature.second && std::ranges::none_of(plan.derived_discs, changes_disc)) found.push_back(feature.first);
    }
    return found;
}

static bool commit_view_features(const fs::path& disc, std::string* error) {
    RuntimeMods& state = mods();
    if (disc != state.measured_disc) measure_disc(disc, false, nullptr);
    const ModResolution own = state.catalog().resolve(state.game.id, state.exe_sha256, state.disc_sha256, false);
    if (!own.ok) return set_error(error, own.errors.empty() ? "" : own.errors.front());
    const std::vector<FeatureKey> kept = view_features(own);
    if (kept.empty()) return true;
    switch_all_off(state.change_catalog());
    std::string names;
    for (const auto& [package, feature] : kept) {
        if (!state.change_catalog().set_feature_enabled(package, feature, true, error)) return false;
        names += (names.empty() ? "" : ", ") + package + "/" + feature;
    }
    if (!commit_selection(disc, PLAN_OWN_VIEW, error)) return false;
    // Turning on a feature may also have turned on others that it needs.
    if (mod_runtime_changes_game()) return set_error(error, "they need mods that change the game");
    log_error("netplay keeps %s for this player's own view only", names.c_str());
    return true;
}

bool mod_runtime_commit_netplay_view(const fs::path& disc, std::string* error) {
    if (psx_mod_netplay_profile()) return mod_runtime_commit_netplay(disc, error);
    mod_runtime_clear_for_netplay();
    if (!mods().initialized) return true;
    ModSelections before = mods().catalog().chosen;
    std::string why;
    if (!commit_view_features(disc, &why)) {
        log_error("netplay own-view mods unavailable (%s)", why.c_str());
        mod_runtime_clear_for_netplay();
    }
    if (!s_own_selection) s_own_selection = std::move(before);
    return true;
}

// --- Ending ---

void mod_runtime_clear_for_netplay() {
    RuntimeMods& state = mods();
    mod_reset_plugin_sessions();
    if (!state.initialized) return;
    psx_mod_set_disc_request_provider(nullptr);
    forget_program();
    clear_hook_tables(); // the tables point into the plan
    disarm_function_overrides();
    reset_live_option_overrides();
    state.plan = {};
    state.diagnostics.clear();
    state.committed = true;
    state.own_view = state.from_profile = false;
    state.disc = {};
    state.effective_disc.clear();
    state.last_error.clear();
    log_error("mods cleared for netplay (vanilla session)");
}

void mod_runtime_end_netplay() {
    if (psx_mod_netplay_is_active()) mod_runtime_clear_for_netplay();
    if (!s_own_selection) return;
    RuntimeMods& state = mods();
    mod_runtime_clear_for_netplay();
    state.change_catalog().chosen = std::move(*s_own_selection);
    s_own_selection.reset();
    forget_lost_choices(state.change_catalog()); // the player may have removed mods in the meantime
    s_session_plan_fp.clear();
    state.diagnostics = conflicts_in_selection();
}

} // namespace PSXTovelV4
