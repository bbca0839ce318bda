#include "runtime/mods/mod_runtime.h"

#include "common/log.h"
#include "config/game_config.h"
#include "platform/environment.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/include/console.h"
#include "runtime/include/plugin_api.h"
#include "runtime/media/owner.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

RuntimeMods& mods() {
    static RuntimeMods state;
    return state;
}

// --- Texture packs get a folder that the player only has to fill ---

static void make_texture_folder(ModPackageManager& catalog, const std::string& package, const fs::path& folder) {
    constexpr const char *FEATURE = "psx.hd-textures", *PACK = "pack";
    const ModPackage* selected = catalog.selected_package(package);
    const ModResource* resource = selected ? find_resource(*selected, FEATURE, PACK) : nullptr;
    if (!resource || (resource->format != "directory" && resource->format != "folder")) return;
    if (std::ranges::none_of(selected->targets,
                             [](const ModTarget& target) { return target.game_id == "*" || target.game_id == mods().game.id; }))
        return;
    if (!catalog.feature_resource_path(package, FEATURE, PACK).empty()) return;
    if (const char* given = env_text("PSXTOVEL_HD_TEXTURE_ROOT"); *given) {
        catalog.generated_defaults[{package, FEATURE, PACK}] = given;
        return;
    }
    std::string problem;
    if (catalog.set_generated_feature_resource_default(package, FEATURE, PACK, folder.lexically_relative(catalog.root),
                                                       &problem)) {
        std::error_code error;
        fs::create_directories(folder / "replacements", error);
        if (!error) fs::create_directories(folder / "dumps", error);
        if (error) problem = error.message();
    }
    if (!problem.empty()) log_error("texture pack folder: %s", problem.c_str());
}

static void make_texture_folders(const fs::path& folder) {
    ModPackageManager& catalog = mods().change_catalog();
    catalog.generated_defaults.clear();
    for (const auto& [id, versions] : catalog.packages) make_texture_folder(catalog, id, folder);
}

// --- Start-up ---

static bool load_selection(ModPackageManager& catalog, std::string* error) {
    std::string fault;
    const bool is_read = catalog.load_state(&fault);
    if (!is_read) {
        const std::string aside = catalog.set_state_aside();
        set_error(error, "Your mod settings can't be read, so the defaults are used.\n\n" + fault +
                             (aside.empty() ? "" : "\n\nThe old file was kept as:\n" + aside));
    }
    forget_lost_choices(catalog);
    for (const std::string& id : catalog.dormant_selections())
        log_info("mod selection kept but inactive: %s is not in this build's mod catalog", id.c_str());
    // Logs which mods aren't up to date, because authors expect players to use the latest version.
    for (const auto& [id, versions] : catalog.packages) {
        const ModPackage *chosen = catalog.selected_package(id), *newest = catalog.newest_package(id);
        if (chosen && chosen != newest)
            log_info("mod %s: version %s is chosen, not the newest, %s", id.c_str(), chosen->version.c_str(),
                     newest->version.c_str());
    }
    return is_read;
}

static void go_on_to(const Game& game) {
    mods().game = game;
    ModPackageManager& catalog = mods().change_catalog();
    catalog.leaves_out_other_discs = game.title.id.empty();
    catalog.game_has_several_discs = game.title.discs.size() > 1;
}

bool mod_runtime_initialize(const fs::path& mods_root, const std::string& game_id, u32 apply_address,
                            const fs::path& executable, std::string* error) {
    mod_runtime_set_mounted_disc_resolver(nullptr, nullptr);
    psx_mod_set_disc_request_provider(nullptr);
    forget_program();
    clear_hook_tables();
    reset_live_option_overrides();
    RuntimeMods& state = mods();
    state = RuntimeMods();
    ModPackageManager& catalog = state.change_catalog();
    catalog.set_root(mods_root);
    remove_unfinished_discs();
    catalog.leaves_out_other_games = true;
    GameConfig title;
    title.id = game_id;
    title.exe_path = executable;
    go_on_to({title, {}, game_id, !game_id.empty()});
    state.apply_address = physical_address(apply_address);
    std::string scan_fault, selection_fault;
    catalog.scan(&scan_fault);
    for (const std::string& warning : catalog.warnings) log_error("mod manifest ignored: %s", warning.c_str());
    for (const auto& [id, versions] : catalog.packages)
        for (const auto& [version, package] : versions)
            for (const std::string& remark : package.remarks)
                log_warn("%s: %s", (package.directory / "manifest.toml").c_str(), remark.c_str());
    load_selection(catalog, &selection_fault);
    state.initialized = true;
    const bool both = !scan_fault.empty() && !selection_fault.empty();
    const std::string faults = scan_fault + (both ? "\n\n" : "") + selection_fault;
    return faults.empty() || set_error(error, faults);
}

void forget_lost_choices(ModPackageManager& catalog) {
    for (const std::string& id : catalog.clear_lost_pins())
        log_info("mod %s: the selected version is no longer installed; using %s", id.c_str(),
                 catalog.selected_package(id)->version.c_str());
    for (const std::string& option : catalog.clear_lost_values())
        log_info("mod %s: the selected value no longer exists; using the default", option.c_str());
}

// --- Which game they are for ---

static Game game_of(const GameConfig& title, const Owner& owner, const fs::path& disc) {
    if (!title.id.empty()) return {title, owner, title.id, true};
    const DiscIdentity identity = identify_disc(disc);
    return {title, owner, identity.serial, identity.opened};
}

void identify_game_by_disc(const fs::path& disc) {
    const Game& game = mods().game;
    if (disc.empty() || !game.title.id.empty() || !game.owner.name.empty()) return;
    go_on_to(game_of(game.title, {}, disc));
    const std::string& id = game.id;
    if (!id.empty()) make_texture_folders(mods().catalog().root / "texture-packs" / id);
}

bool mod_runtime_set_game(const GameConfig& title, const fs::path& disc, std::string* error) {
    RuntimeMods& state = mods();
    if (!state.initialized) return true;
    if (disc != state.chosen_disc) state.measured_disc.clear();
    state.chosen_disc = disc;
    const Owner owner = owner_of(title, disc), before = state.game.owner;
    const Game game = game_of(title_for(title, disc), owner, disc);
    if (owner.name == before.name) {
        if (game.id != state.game.id) go_on_to(game); // another disc of the same title
        return true;
    }
    const bool is_kept = before.name.empty() || psx_mod_save_selection();
    const std::string unsaved = state.unsaved;
    go_on_to(game);
    state.diagnostics.clear();
    state.measured_disc.clear();
    ModPackageManager& catalog = state.change_catalog();
    if (!owner.is_bundled) owner_path(owner, catalog.root / "games", ".toml");
    catalog.set_game(owner.is_bundled ? "" : owner.name);
    const bool is_read = load_selection(catalog, error);
    make_texture_folders(owner_path(owner, catalog.root / "texture-packs", ""));
    if (is_read && !is_kept) set_error(error, "Your settings for the other game can't be saved:\n\n" + unsaved);
    return is_read && is_kept;
}

void mod_runtime_set_apply_address(u32 address) {
    if (!address) return;
    forget_program();
    mods().apply_address = physical_address(address);
    watch_for_program();
}

// --- Asking ---

const std::string& mod_runtime_unsaved() { return mods().unsaved; }
std::string mod_runtime_fingerprint() { return mods().plan.fingerprint; }
fs::path mod_runtime_effective_disc_path() { return mods().effective_disc; }

bool mod_runtime_feature_host_only(const std::string& package, const std::string& feature) {
    const ModFeature* found = mods().initialized ? mods().catalog().selected_feature(package, feature) : nullptr;
    return found && found->host_only;
}

} // namespace PSXTovelV4
