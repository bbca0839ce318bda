#include "runtime/mods/mod_runtime.h"

#include "common/log.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>
#include <cctype>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

RuntimeMods& mods() {
    static RuntimeMods state;
    return state;
}

// --- Texture packs get a folder that the player only has to fill ---

static std::string folder_name(std::string game_id) {
    for (char& c : game_id)
        if (!isalnum(u8(c)) && c != '-' && c != '_') c = '_';
    return game_id.empty() ? "game" : game_id;
}

static void make_texture_folder(ModPackageManager& catalog, const std::string& package) {
    constexpr const char *FEATURE = "psx.hd-textures", *PACK = "pack";
    const ModPackage* selected = catalog.selected_package(package);
    const ModResource* resource = selected ? find_resource(*selected, FEATURE, PACK) : nullptr;
    if (!resource || (resource->format != "directory" && resource->format != "folder")) return;
    if (std::ranges::none_of(selected->targets,
                             [](const ModTarget& target) { return target.game_id == "*" || target.game_id == mods().game_id; }))
        return;
    if (!catalog.feature_resource_path(package, FEATURE, PACK).empty()) return;
    std::string problem;
    if (catalog.set_generated_feature_resource_default(package, FEATURE, PACK, "texture-packs/" + folder_name(mods().game_id),
                                                       &problem)) {
        const fs::path folder = catalog.feature_resource_path(package, FEATURE, PACK);
        std::error_code error;
        fs::create_directories(folder / "replacements", error);
        if (!error) fs::create_directories(folder / "dumps", error);
        if (error) problem = error.message();
    }
    if (!problem.empty()) log_error("texture pack folder: %s", problem.c_str());
}

// --- Start-up ---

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
    catalog.leaves_out_other_discs = game_id.empty();
    state.game_id = state.title_id = game_id;
    state.game_is_known = !game_id.empty();
    state.apply_address = apply_address & 0x1FFFFFFF;
    std::string scan_fault, selection_fault;
    catalog.scan(&scan_fault);
    if (!catalog.load_state(&selection_fault)) {
        const fs::path aside = catalog.set_state_aside();
        selection_fault = "The mods that were chosen can't be read, so the usual ones are on.\n\n" + selection_fault +
                          (aside.empty() ? "" : "\n\nThe file was kept as:\n" + aside.string());
    }
    for (const std::string& warning : catalog.warnings) log_error("mod manifest ignored: %s", warning.c_str());
    forget_lost_versions(catalog);
    for (const std::string& id : catalog.dormant_selections())
        log_info("mod selection kept but inactive: %s is not in this build's mod catalog", id.c_str());
    for (const auto& [id, versions] : catalog.packages) make_texture_folder(catalog, id);
    state.executable = executable;
    if (!sha256_file(executable, state.exe_sha256, nullptr)) state.exe_sha256.clear();
    state.initialised = true;
    const bool both = !scan_fault.empty() && !selection_fault.empty();
    const std::string faults = scan_fault + (both ? "\n\n" : "") + selection_fault;
    return faults.empty() || set_error(error, faults);
}

void forget_lost_versions(ModPackageManager& catalog) {
    for (const std::string& id : catalog.clear_lost_pins())
        log_info("mod %s: the chosen version isn't there any more; %s takes its place", id.c_str(),
                 catalog.selected_package(id)->version.c_str());
}

void mod_runtime_set_disc_serial(const std::string& serial) {
    RuntimeMods& state = mods();
    if (!state.initialised || !state.title_id.empty()) return;
    state.game_is_known = true;
    if (state.game_id == serial) return;
    state.game_id = serial;
    ModPackageManager& catalog = state.change_catalog();
    for (const auto& [id, versions] : catalog.packages) make_texture_folder(catalog, id);
}

void mod_runtime_set_apply_address(u32 address) {
    if (!address) return;
    forget_program();
    mods().apply_address = address & 0x1FFFFFFF;
    watch_for_program();
}

// --- Asking ---

ModPackageManager& mod_runtime_catalog() { return mods().change_catalog(); }
const std::string& mod_runtime_unsaved() { return mods().unsaved; }
std::string mod_runtime_fingerprint() { return mods().plan.fingerprint; }
fs::path mod_runtime_effective_disc_path() { return mods().effective_disc; }

bool mod_runtime_feature_host_only(const std::string& package, const std::string& feature) {
    const ModFeature* found = mods().initialised ? mods().catalog().selected_feature(package, feature) : nullptr;
    return found && found->host_only;
}

} // namespace PSXTovelV4
