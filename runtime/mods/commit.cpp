// Turns the player's selection into the committed plan. The previous plan stays in force until the last step.
#include "common/launch_timing.h"
#include "common/log.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "runtime/disc/disc_path.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/netplay_plan.h"

#include <algorithm>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

static thread_local const ModProgress* s_progress; // the launcher's callback while it waits for a commit

bool preparation_continues(float progress, const char* message, std::string* error) {
    return !s_progress || (*s_progress)(progress, message) || set_error(error, "Preparation canceled.");
}

// --- Preparing ---

template <typename Asks> static bool some_package(const Asks& asks) {
    return std::ranges::any_of(mods().catalog().packages, [&](const auto& versions) {
        return std::ranges::any_of(versions.second, [&](const auto& entry) { return asks(entry.second); });
    });
}

static bool is_for_certain_discs(const ModPackage& package) {
    return !package.prepare.empty() || !package.derived_discs.empty() ||
           std::ranges::any_of(package.targets, [](const ModTarget& target) { return !target.disc_sha256.empty(); });
}

static bool is_for_certain_programs(const ModPackage& package) {
    return std::ranges::any_of(package.targets, [](const ModTarget& target) { return !target.exe_sha256.empty(); });
}

// Collects what mods need to know about the disc. Only reads the whole disc if a mod needs its digest, or if the players of a
// session compare their discs (`compared`).
bool measure_disc(const fs::path& disc, bool compared, std::string* error) {
    RuntimeMods& state = mods();
    identify_game_by_disc(disc);
    std::string digest;
    const bool known = !(compared || some_package(is_for_certain_discs)) || measured_disc_digest(disc, digest, error);
    state.measured_disc = disc;
    state.disc_sha256 = digest;
    if (!digest.empty()) log_info("the disc's SHA-256, for mods: %s", digest.c_str());
    state.exe_sha256 = sha256_program(program_for_mods(disc));
    if (some_package(is_for_certain_programs)) log_info("its program's SHA-256, for mods: %s", state.exe_sha256.c_str());
    return known;
}

fs::path player_cache_folder() {
    const char *local = env_text("LOCALAPPDATA"), *cache = env_text("XDG_CACHE_HOME"), *home = env_text("HOME");
    return *local ? fs::path(local) : *cache ? fs::path(cache) : *home ? fs::path(home) / ".cache" : "";
}

static fs::path imports_folder() {
    const fs::path cache = player_cache_folder();
    std::error_code ignored;
    return (cache.empty() ? fs::temp_directory_path(ignored) : cache) / "psxtovel/imports";
}

bool mod_runtime_prepare_resources(const fs::path& disc, std::string* error) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::prepare_resources);
    RuntimeMods& state = mods();
    if (!state.initialized) return timing.ok = true;
    const bool measured = disc == state.measured_disc && (!state.disc_sha256.empty() || !some_package(is_for_certain_discs));
    if (!disc.empty() && !measured && !measure_disc(disc, false, &state.last_error)) return set_error(error, state.last_error);
    timing.ok = state.change_catalog().prepare_resources(state.game.id, disc, imports_folder(), &state.last_error, false,
                                                         s_progress ? *s_progress : ModProgress());
    return timing.ok || set_error(error, state.last_error);
}

// --- Installing ---

static std::string joined(const std::vector<std::string>& lines) {
    std::string text;
    for (const std::string& line : lines) text += (text.empty() ? "" : "\n") + line;
    return text;
}

// Checks that the disc has the bytes that the plan's overlays expect.
static bool stock_ranges_match(const ModResolution& plan, std::string* error) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::overlay_verify);
    for (const ModResolution::Overlay& overlay : plan.overlays) {
        if (overlay.expected_sha256.empty()) continue;
        std::string digest;
        if (!sha256_disc_range(mods().measured_disc, overlay.target, overlay.offset, overlay.bytes->size(), digest, error))
            return false;
        if (digest != overlay.expected_sha256)
            return set_error(error, overlay.package + "/" + overlay.feature + ": stock overlay range checksum failed");
    }
    return timing.ok = true;
}

// Saves the selection. The game starts even if this fails, because the plan doesn't need the file. The folder may be read-only,
// or the disk may be full.
static void save_selection() {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::save_state);
    timing.ok = psx_mod_save_selection() != 0;
}

// Makes all checks and preparations that can fail. Nothing is installed before they have succeeded.
static bool check_plan(const ModResolution& plan, PlanUse use, fs::path& disc, std::string* error) {
    for (const ModResolution::ImplicitFeature& feature : plan.implicit_features)
        log_info("mod feature %s/%s activated implicitly (required by %s/%s)", feature.package.c_str(), feature.feature.c_str(),
                 feature.required_by_package.c_str(), feature.required_by_feature.c_str());
    if (!plan.ok) return set_error(error, joined(plan.errors));
    for (const ModResolution::Plugin& plugin : plan.plugins) {
        if (plugin.id == "psx.hd-textures" && !texture_packs_fit(plugin.package, plugin.feature, {}, error)) return false;
    }
    for (const ModResolution::Resource& resource : plan.resources)
        if (use == PLAN_SHARED && (!resource.data || resource.data->empty() || resource.sha256.size() != 64))
            return set_error(error, resource.package + "/" + resource.feature +
                                        ": netplay requires a verified size and SHA-256 for resource " + resource.id);
    if (use == PLAN_SHARED && !mod_runtime_verify_session_plan_fp(error)) return false;
    if (!stock_ranges_match(plan, error)) return false;
    {
        HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::derived_disc);
        if (!(timing.ok = materialize_derived_disc(plan, disc, error))) return false;
    }
    if (!writes_fit(plan, disc.empty() ? mods().measured_disc : disc, error)) return false;
    return preparation_continues(1, "Content ready", error);
}

static bool install_plan(ModResolution plan, PlanUse use, std::string* error) {
    RuntimeMods& state = mods();
    state.diagnostics = plan.diagnostics;
    fs::path disc;
    if (!check_plan(plan, use, disc, &state.last_error)) return set_error(error, state.last_error);
    if (use == PLAN_OWN_RUN) save_selection();

    psx_mod_set_disc_request_provider(nullptr);
    forget_program();
    clear_hook_tables(); // the tables point into the old plan
    state.disc = {};
    state.plan = std::move(plan);
    state.catalog().payloads->drop_unused();
    state.committed = true;
    state.own_view = use == PLAN_OWN_VIEW;
    state.from_profile = false;
    reset_live_option_overrides();
    {
        HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::build_disc_index);
        index_disc_content();
        timing.ok = true;
    }
    state.effective_disc = disc;
    state.writes_applied = state.writes_refused = false;
    state.last_error.clear();
    return true;
}

// --- Committing ---

// Resolves the selection for a disc. Leaves out features that are for another of the title's discs.
static ModResolution resolve_for(const fs::path& disc, PlanUse use) {
    const RuntimeMods& state = mods();
    const auto resolve = [&](const ModPackageManager& catalog) {
        ModResolution plan = catalog.resolve(state.game.id, state.exe_sha256, state.disc_sha256, false);
        plan.packages.clear(); // packages may be removed while the plan is in use
        return plan;
    };
    std::vector<FeatureKey> others;
    if (use == PLAN_OWN_RUN) others = features_of_other_discs(disc);
    if (others.empty()) return resolve(state.catalog());
    ModPackageManager rest = state.catalog();
    for (const FeatureKey& feature : others) {
        log_info("mod %s not loaded: it is for another disc", mod_feature_title(feature.first, feature.second).c_str());
        switch_off(rest, feature);
    }
    return resolve(rest);
}

bool commit_selection(const fs::path& disc, PlanUse use, std::string* error) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::commit);
    RuntimeMods& state = mods();
    if (!state.initialized) return timing.ok = true;
    if (!preparation_continues(-1, "Checking selected content", error)) return false;
    const bool shared = use == PLAN_SHARED;
    if (shared || disc != state.measured_disc) measure_disc(disc, shared, nullptr);
    if (!disc.empty() && !drive_answers(disc)) {
        state.measured_disc.clear(); // the digests may be wrong, because the drive didn't respond
        return set_error(error, DRIVE_IS_SILENT);
    }
    if (!mod_runtime_prepare_resources(disc, error)) return false;
    ModResolution plan;
    {
        HostLaunchTimingScope resolving(host_launch_timing_ring(), HostLaunchStage::resolve);
        plan = resolve_for(disc, use);
        resolving.ok = plan.ok;
    }
    for (const std::string& id : plan.left_out) {
        const ModPackage& package = *state.catalog().selected_package(id);
        const std::string games = other_games_of(package, state.game.id);
        log_info("mod %s not loaded: it is for %s", package.name.c_str(), games.empty() ? "another disc" : games.c_str());
    }
    timing.ok = install_plan(std::move(plan), use, error);
    if (timing.ok && use == PLAN_OWN_RUN) {
        state.committed_edition = state.edition();
        state.committed_disc = disc;
    }
    return timing.ok;
}

bool mod_runtime_is_committed(const fs::path& disc) {
    const RuntimeMods& state = mods();
    return has_plan() && !state.own_view && !state.from_profile && state.committed_edition == state.edition() &&
           state.committed_disc == disc;
}

bool mod_runtime_commit(const fs::path& disc, std::string* error, bool local) {
    return commit_selection(disc, local ? PLAN_OWN_RUN : PLAN_SHARED, error);
}

bool mod_runtime_prepare_for_launcher(const fs::path& disc, std::string* error, const ModProgress& progress) {
    struct Restore {
        const ModProgress* before = s_progress;
        ~Restore() { s_progress = before; }
    } restore;
    s_progress = progress ? &progress : nullptr;
    return mod_runtime_commit(disc, error, true);
}

} // namespace PSXTovelV4
