// Starts the player's side of the run: the window, the in-game menu and netplay.
#include "runtime/host/program/start_steps.h"

#include "common/crc32.h"
#include "config/host_keymap.h"
#include "config/host_paths.h"
#include "config/keybinds.h"
#include "platform/drives.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/host/run_exit.h"
#include "runtime/input/players.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/owner.h"
#include "runtime/menu/menu.h"
#include "runtime/mods/mod_video.h"
#include "runtime/netplay/digest.h"
#include "runtime/netplay/lobby.h"
#include "runtime/netplay/session.h"
#include "runtime/render/software.h"
#include "runtime/translation/text_xlate.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/cadence.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"

#include <cstdlib>
#include <fmt/format.h>

namespace fs = std::filesystem;

std::string window_title(const Start& start, const fs::path& disc) {
    if (!start.args.window_title.empty()) return start.args.window_title;
    if (!start.choices.window_title.empty()) return start.choices.window_title;
    if (disc.empty()) return "Halvering PAL Toveliled";
    const std::string volume = PSXTovelV4::identify_disc(disc).volume_id;
    return volume.empty() ? disc.stem().string() : volume;
}

int open_session(Start& start) {
    SessionOptions& options = start.choices.session;
    start.choices.window_title = window_title(start, start.disc);
    options.window.title = start.choices.window_title.c_str();
    options.window.hidden = start.args.hidden_window || start.args.headless;
    if (start.fullscreen) options.fullscreen = FULLSCREEN_DESKTOP;
    options.headless = start.args.headless;
    options.draws_hidden = start.args.headless_opengl;
    drives_may_sleep(false);
    return session_start(options) ? GO_ON : EXIT_FAILURE;
}

// Shows which key is START, because games only name the buttons of the pad.
static void show_start_key() {
    constexpr int SHOWN_MS = 8000;
    const int key = psx_keybinds_control(1, psx_keybinds_row("start"), false);
    if (g_players[0].gamepad || !key) return;
    // If only player 2 has the keyboard, START is theirs.
    const bool has_keys = g_players[0].kind == PlayerDevice::keyboard || g_players[1].kind != PlayerDevice::keyboard;
    const std::string start = has_keys ? "START: " + psx_keybinds_control_label(key) : "Player 1: no gamepad";
    host_osd_push((start + "   Menu: " + host_keymap_menu_key()).c_str(), SHOWN_MS);
}

int attach_menu(Start& start) {
    MenuOptions options;
    options.folder = exe_dir_from_argv(start.argv[0]);
    options.settings = settings_files(start);
    options.video = start.choices.video;
    options.video.fullscreen = start.choices.session.fullscreen;
    tovel_overlay_setup(options);
    show_start_key();
    return GO_ON;
}

// Shows each player only their own half of a side-by-side split screen, as wide as the whole picture. Only used in netplay.
// Spectators see both halves, but their machines must do the same as the players'.
static void show_own_half(const PSXTovelV4::GameConfig& title) {
    const std::string& aspect = title.local_viewport_aspect;
    if (title.local_viewport != "vertical_split") return;
    gpu_ws_set_netplay_local_viewport(1, psx_netplay_local_port());
    if (aspect.empty()) return;
    // The shape affects what the game computes, so all players need the same. If the title leaves it open, the host decides.
    const PsxLobbyMatchCaps& host = *psx_lobby_match_caps();
    const bool is_open = aspect == "fixed" || aspect == "adaptive";
    const bool host_is_wider = host.valid && host.aspect_height > 0 && host.aspect_width * 9 >= host.aspect_height * 21;
    psx_mod_set_fixed_display_aspect(aspect == "21:9" || (is_open && host_is_wider) ? 21 : 16, 9);
}

static u32 checksum_of_game(const Start& start) {
    const PSXTovelV4::GameConfig& title = title_for(start.title, start.disc);
    const bool is_wide = g_video_aspect_num * 3 > g_video_aspect_den * 4 || !title.local_viewport_aspect.empty();
    const std::string text = fmt::format("{} {} {} {}", boot_program_fingerprint(boot_program()), title.rules_checksum,
                                         is_wide ? title.widescreen_checksum : 0, text_xlate_checksum());
    return crc32_compute(text.data(), text.size());
}

int start_netplay(Start& start) {
    const PsxNetplayConfig& net = start.args.netplay;
    if (!net.enabled) return GO_ON;
    g_netplay_game_checksum = checksum_of_game(start);
    const int failure = psx_netplay_start(&net);
    if (failure == 0) {
        show_own_half(start.title);
        // A player's filters would change the VRAM that all machines must share.
        sw_set_faithful_authority(1);
        // The network isn't read while the picture waits for the display.
        g_present_vsync_disabled = true;
        if (g_sdl_window) refresh_host_display_cadence(true);
        return GO_ON;
    }
    netplay_start_failure(failure, net);
    if (net.via_lobby) { // return to the launcher, as at the end of a session
        netplay_soft_exit("netplay_start_failed");
        return GO_ON;
    }
    shutdown_runtime();
    return EXIT_FAILURE;
}
