// Reads and applies the mods from their folder beside the program, if there is one. Also keeps the options of the game's own
// menus, and translates its texts.
#include "runtime/host/program/start_steps.h"

#include "common/launch_timing.h"
#include "common/log.h"
#include "config/host_paths.h"
#include "config/values.h"
#include "mods/plugins.h"
#include "runtime/devices/spu/spu_shadow.h"
#include "runtime/hooks/overrides.h"
#include "runtime/host/run_exit.h"
#include "runtime/menu/disc_tray.h"
#include "runtime/mods/controllers.h"
#include "runtime/mods/disc_speed.h"
#include "runtime/mods/enhancements.h"
#include "runtime/mods/kept_options.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/mods/mod_video.h"
#include "runtime/mods/netplay_plan.h"
#include "runtime/mods/netplay_profile.h"
#include "runtime/netplay/lobby.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"
#include "runtime/translation/text_xlate.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/message_boxes.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace fs = std::filesystem;

// Handles --audit-mod-plugins FOLDER...: checks whether each plugin of the program is named by some package below these
// folders.
int audit_mods(Start& start) {
    char** const end = start.argv + start.argc;
    char** argument = std::find(start.argv, end, std::string_view("--audit-mod-plugins"));
    if (argument == end) return GO_ON;
    std::vector<fs::path> folders;
    while (++argument != end && strncmp(*argument, "--", 2) != 0) folders.push_back(*argument);
    PSXTovelV4::register_builtin_plugins();
    const PSXTovelV4::ModPluginAudit audit = PSXTovelV4::mod_audit_registered_plugins(folders);
    printf("mod plugin audit: %zu manifest(s), %zu declared id(s), %zu registered id(s)\n", audit.manifests,
           audit.declared.size(), PSXTovelV4::mod_registered_plugin_ids().size());
    for (const std::string& error : audit.errors) printf("  manifest error: %s\n", error.c_str());
    for (const std::string& id : audit.undeclared) printf("  UNDECLARED (can never run): %s\n", id.c_str());
    const bool passes = !folders.empty() && audit.errors.empty() && audit.undeclared.empty();
    printf("mod plugin audit: %s\n", passes ? "PASS" : "FAIL");
    return passes ? EXIT_SUCCESS : EXIT_FAILURE;
}

// Saves the options that the player sets in the game's own menus. A match begins with the game's own defaults, because all
// players need the same.
int keep_game_options(Start& start) {
    const PSXTovelV4::GameConfig& title = title_for(start.title, start.disc);
    if (title.config_path.empty() || start.args.netplay.enabled) return GO_ON;
    try {
        const auto options = PSXTovelV4::load_game_options(title.config_path.parent_path() / "game_options.toml");
        if (options.empty()) return GO_ON;
        const fs::path file = owner_path(start.owner, start.state_folder, ".options");
        game_options_configure(file, options);
        atexit(game_options_save_now);
        log_info("game options persistence armed (%zu field(s)) -> %s", options.size(), file.c_str());
    } catch (const std::exception& error) {
        log_error("game_options.toml ignored: %s", PSXTovelV4::fault_with_line(error).c_str());
    }
    return GO_ON;
}

// Loads the translations of the game's texts. Only done for the described title, because they contain addresses in its memory.
int translate_texts(Start& start) {
    const PSXTovelV4::GameConfig& title = title_for(start.title, start.disc);
    if (title.config_path.empty()) return GO_ON;
    std::error_code ignored;
    const fs::path beside = title.config_path.parent_path();
    text_xlate_init(fs::is_directory(beside / "translations", ignored) ? beside : title.project_root,
                    start.guest_settings().language);
    return GO_ON;
}

int read_mods(Start& start) {
    const fs::path folder = anchor_on_exe_dir(start.argv[0], start.mods);
    std::error_code ignored;
    if (!fs::is_directory(folder, ignored)) return GO_ON;
    PSXTovelV4::register_builtin_plugins();
    PSXTovelV4::mod_runtime_set_netplay_content_negotiation(start.title.content_negotiation);
    PSXTovelV4::mod_runtime_set_hide_hidden_features(start.title.runtime.hide_hidden_mod_features);
    std::string error;
    if (!PSXTovelV4::mod_runtime_initialize(folder, start.title.id, start.title.entry_pc, start.title.exe_path, &error))
        launcher_warning("Mods", error);
    start.has_mods = true;
    return GO_ON;
}

// Selects the mods for the game on this disc. Called again whenever another disc may have been chosen.
void use_mods_for(const Start& start, const fs::path& disc) {
    std::string error;
    if (start.has_mods && !PSXTovelV4::mod_runtime_set_game(start.title, disc, &error)) launcher_warning("Mods", error);
}

int use_mods_of_game(Start& start) {
    use_mods_for(start, start.disc.empty() ? chosen_disc(start) : start.disc);
    return GO_ON;
}

// Applies what the program's own mods request, except for the picture, which apply_look handles.
static void grant_requests() {
    PsxHostEnhRequests asked;
    psx_host_enh_requests(&asked);
    // Only OpenGL supports these.
    if (asked.crt || psx_host_hud_has_draw() || psx_mod_netplay_requires_texture_banks()) g_mods_want_opengl = true;
    if (asked.audio) spu_shadow_set_enabled(true);
    psx_rewind_set_enabled(asked.rewind);
    if (asked.rewind) {
        psx_rewind_set_depth(asked.rewind_depth);
        psx_rewind_set_interval(asked.rewind_interval);
    }
    if (asked.crt || asked.image || asked.audio || asked.rewind)
        log_info("host enhancements:%s%s%s%s", asked.crt ? " CRT Filter" : "", asked.image ? " Image Filtering" : "",
                 asked.audio ? " Enhanced Audio" : "", asked.rewind ? " Rewind" : "");
}

static void grant_controllers(InputOptions& input) {
    for (int port = 0; port < 2; port++)
        if (g_mod_controller_mode_override[port] > 0) input.players[port].mode = g_mod_controller_mode_override[port];
}

// Chooses the aspect ratio for netplay. A title's netplay profile may offer several: 0 is the default, 1 is 16:9, 2 is 21:9. If
// the lobby has an aspect ratio, everyone uses that. Otherwise fullscreen uses the display's, and a window the default.
static void agree_on_aspect(const Start& start) {
    // Widths for a height of 9. The real shape of a display differs a little from the one that it is sold with.
    constexpr double WIDE = 15.5, WIDEST = 20.5;
    const PsxLobbyMatchCaps& match = *psx_lobby_match_caps();
    int width = match.aspect_width, height = match.aspect_height;
    if (!match.valid && (start.fullscreen || start.choices.session.fullscreen))
        if (const SDL_DisplayMode* display = SDL_GetCurrentDisplayMode(SDL_GetPrimaryDisplay()))
            width = display->w, height = display->h;
    const double shape = width > 0 && height > 0 ? 9.0 * width / height : 0;
    if (!psx_mod_netplay_set_aspect(shape >= WIDEST ? 2 : shape >= WIDE)) psx_mod_netplay_set_aspect(0);
}

// Applies the selected mods. In netplay, all players have the same mods, or only those that don't affect the others.
static bool commit_mods(Start& start, std::string* error) {
    using namespace PSXTovelV4;
    PsxNetplayConfig& net = start.args.netplay;
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::runtime_commit);
    if (!net.enabled) return timing.ok = mod_runtime_is_committed(start.disc) || mod_runtime_commit(start.disc, error, true);
    agree_on_aspect(start);
    const bool agreed = net.via_lobby && mod_runtime_netplay_content_negotiation();
    const auto commit = agreed ? mod_runtime_commit_for_netplay : mod_runtime_commit_netplay_view;
    if (!commit(start.disc, error)) return false;
    const std::string shared = psx_mod_netplay_is_active() ? mod_runtime_fingerprint() : mod_runtime_session_plan_fp();
    snprintf(net.plan_fingerprint, sizeof net.plan_fingerprint, "%s", shared.c_str());
    return timing.ok = true;
}

// Restarts with the launcher, which shows the error. Otherwise, players who always skip it couldn't turn off the mod at fault.
static int offer_launcher(const Start& start, const std::string& error) {
    if (start.args.netplay.via_lobby) return restart_program(true, "its mods can't be used here: " + error);
    const std::string why =
        "The game can't start with the mods that are enabled:\n\n" + PSXTovelV4::mod_runtime_with_names(error);
    if (has_skipped_launcher(start)) {
        setenv("PSX_MODS_ERROR", why.c_str(), 1);
        return restart_program(true);
    }
    launcher_warning("Mods", why);
    return EXIT_FAILURE;
}

int activate_mods(Start& start) {
    if (!start.has_mods) return GO_ON;
    std::string error;
    if (!commit_mods(start, &error)) {
        log_error("cannot launch with selected mods: %s", error.c_str());
        return offer_launcher(start, error);
    }
    psx_host_enh_reset();
    psx_mod_internal_resolution_reset();
    PSXTovelV4::mod_runtime_activate_plugins();
    if (const char* fault = PSXTovelV4::mod_runtime_activation_error()) {
        log_error("%s", fault);
        return offer_launcher(start, fault);
    }
    grant_requests();
    grant_controllers(start.choices.session.input);
    const fs::path changed = PSXTovelV4::mod_runtime_effective_disc_path();
    if (changed.empty()) return GO_ON;
    log_info("stock disc remains %s; mounting private mod cache %s", start.disc.c_str(), changed.c_str());
    start.disc = changed;
    return GO_ON;
}

int set_up_disc_mods(Start& start) {
    if (!start.has_mods) return GO_ON;
    psx_mod_apply_disc_speed();
    PSXTovelV4::mod_runtime_set_apply_address(boot_program().entry);
    if (psx_disc_tray_disc_count() > 1)
        PSXTovelV4::mod_runtime_set_mounted_disc_resolver([] { return psx_disc_tray_disc_path(psx_disc_tray_mounted_disc()); },
                                                          psx_disc_tray_mounted_disc);
    // While a mod reads a large file, the desktop mustn't think that the window hangs.
    PSXTovelV4::mod_runtime_set_progress_hook([] { SDL_PumpEvents(); });
    PSXTovelV4::mod_runtime_enable_disc_patches(); // for the disc that is in the drive now
    std::string scope, why;
    const bool known = PSXTovelV4::mod_runtime_savestate_scope(scope, &why);
    if (!known) log_error("savestates are disabled: %s", why.c_str());
    savestate_set_content_scope(known ? scope : "unknown");
    return GO_ON;
}
