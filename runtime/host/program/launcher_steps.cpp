// Shows the launcher's window before the game. Decides whether it opens and what it shows, and applies what the player changed
// there.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/game_config.h"
#include "config/host_paths.h"
#include "config/remembered.h"
#include "launcher/netplay_layer.h"
#include "launcher/text.h"
#include "platform/desktop_windows.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "runtime/codegen_host/codegen_host.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/host/game_mode.h"
#include "runtime/host/graphics_card.h"
#include "runtime/host/program/launcher_adapter.h"
#include "runtime/host/program/launcher_settings.h"
#include "runtime/host/program/regional.h"
#include "runtime/include/plugin_api.h"
#include "runtime/media/bios_choice.h"
#include "runtime/media/disc_choice.h"
#include "runtime/media/raw_dump.h"
#include "runtime/menu/shared_settings.h"
#include "runtime/menu/video_settings.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/render/features.h"
#include "runtime/reports/crash_report.h"
#include "runtime/window/message_boxes.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

namespace fs = std::filesystem;
using PSXTovelV4::GameConfig;
using PSXTovelV4::UserSettings;

int start_regional_program(Start& start) {
    const int result = PSXTovelV4::regional::startup(start.argc, start.argv);
    return result == PSXTovelV4::regional::START_HERE ? int(GO_ON) : result;
}

// --- Whether it opens ---

static bool may_show_launcher(const Start& start) {
    return start.args.force_launcher || (!env_is_set("PSX_NO_LAUNCHER") && !start.args.no_launcher);
}

bool skips_launcher(const Start& start) {
    return !may_show_launcher(start) || (!start.args.force_launcher && (start.starts_game || start.settings.skip_launcher));
}

// Returns whether to open the launcher. If the disc is gone, or only its cue sheet is left, the launcher opens even for players
// who always skip it.
static bool wants_launcher(const Start& start) {
    if (!may_show_launcher(start)) return false;
    if (!skips_launcher(start)) return true;
    if (start.title.config_path.empty()) return false;
    const fs::path disc = chosen_disc(start);
    bool can_be_played = false;
    ask_drive(disc, can_be_played, [disc](bool& opens) { opens = PS1::ISOReader().Open(disc); });
    return !can_be_played;
}

// Checks whether game mode is on. It is for a television, with a gamepad and no mouse.
int look_for_game_mode(Start& start) {
    const GameModeInputs inputs = game_mode_inputs(start.args.game_mode);
    const char* reason;
    if (!psx_game_mode_detect(&inputs, &reason) || start.args.headless || start.args.hidden_window) return GO_ON;
    start.starts_game = !chosen_disc(start).empty();
    start.fullscreen = true;
    log_info("game mode (%s): fullscreen, %s", reason,
             wants_launcher(start) ? "launcher first (no disc set up yet)" : "no launcher");
    return GO_ON;
}

// --- The player's settings ---

// Returns the settings with all defaults filled in.
static UserSettings describe_settings(const Start& start) {
    UserSettings s = start.settings;
    s.memcard_card1.value = card_file(start, 0);
    s.memcard_card2.value = card_file(start, 1);
    s.bios_path.value = known_bios(start.args.bios_chosen ? start.args.bios : "", start.argv[0], start.args.bios_chosen);
    const int disc = roster_index_for_disc(start.title, chosen_disc(start), start.settings.disc_selected);
    if (start.title.discs.size() < 2)
        s.disc_selected.value = 0;
    else if (disc >= 0) // otherwise, the selected disc is missing
        s.disc_selected.value = disc + 1;
    return s;
}

static void keep_multitap_in_title(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited,
                                   const fs::path& title) {
    if (!title.empty() && shown.multitap_analog != edited.multitap_analog)
        PSXTovelV4::upsert_game_toml_controller_bool(title, "multitap_analog", edited.multitap_analog != 0);
}

static void use_bios(const std::string& path, Start& start) {
    remember_paths("bios.cfg", {path});
    start.args.bios_chosen = !path.empty();
    start.args.bios = path.empty() ? "bios/openbios.bin" : path;
}

// Data that is only valid while the launcher's window is open.
static struct {
    Start* start;
    TovelLauncherCSettings shown; // the record as it was passed to the launcher
    std::string unsaved;          // why a setting couldn't be saved; empty if all of them were saved
    std::vector<fs::path> images; // images of the title's discs, if it has several; empty paths for missing ones
} s_launcher;

static void keep_settings(const TovelLauncherCSettings& edited) {
    Start& start = *s_launcher.start;
    const auto take = [&](UserSettings& kept) {
        launcher_settings_into(s_launcher.shown, edited, start.title.runtime.languages, kept);
    };
    const std::string unsaved = change_user_settings(settings_files(start), take);
    if (s_launcher.unsaved.empty()) s_launcher.unsaved = unsaved;
    take(start.settings);
    take_player_settings(start);
}

static void select_game(const char* disc, TovelLauncherCSettings* settings) {
    Start& start = *s_launcher.start;
    if (owner_of(start.title, disc).name == start.owner.name) return;
    // disc_selected already belongs to the new game. It is set aside while the settings of the old game are saved.
    const i32 number = std::exchange(settings->disc_selected, s_launcher.shown.disc_selected);
    keep_settings(*settings);
    take_game_settings(start, disc);
    take_player_settings(start);
    launcher_settings_from_game(describe_settings(start), start.title.runtime.languages, *settings);
    s_launcher.shown = *settings;
    settings->disc_selected = number;
}

// Keeps the images that the player chose for a title's discs, so that the game can ask for any of them.
static std::string keep_images(Start& start) {
    const auto take = [&](PSXTovelV4::GameSettings& settings) {
        for (size_t i = 0; i < std::min(s_launcher.images.size(), std::size(settings.disc_images)); i++) {
            const fs::path image = normalize_disc_path_for_launch(s_launcher.images[i]);
            const bool is_new = !image.empty() && image != normalize_disc_path_for_launch(start.title.discs[i]);
            if (is_new && is_disc_of_title(start.title, image)) settings.disc_images[i].choose(image);
        }
    };
    const std::string unsaved = change_user_settings(settings_files(start), take);
    take(start.settings);
    take_player_settings(start);
    return unsaved;
}

// --- The game ---

static void set_up_adapter(const Start& start) {
    g_launcher_adapter = {&start.title, start.argv[0], g_netplay_layer.pages != nullptr};
}

int check_disc_only(Start& start) {
    launcher_boot_timing_mark("host:pre_overlay_worker"); // all configuration has been read at this point
    if (!start.args.launcher_disc_check) return GO_ON;
    set_up_adapter(start);
    TovelLauncherCDiscVerify disc = {};
    // A disc on the command line is checked even if it is missing.
    const std::string path = start.args.disc.empty() ? chosen_disc(start) : normalize_disc_path_for_launch(start.args.disc);
    const bool answered = ae_disc_verify(path.c_str(), &disc);
    printf("launcher-disc-check expected=%s serial=%s verdict=%d iso=%d handoff=%d crc_required=%d config=%s\n",
           start.title.id.c_str(), disc.serial, disc.verdict, disc.identified, disc.regional_handoff, start.title.has_disc_crc,
           start.title.config_path.c_str());
    return answered && disc.verdict == DISC_VERDICT_VERIFIED && disc.identified ? EXIT_SUCCESS : EXIT_FAILURE;
}

namespace {

// Owns the texts and lists to which the launcher's record of the game points.
struct GameTexts {
    std::string window_title, region, config, binds, artwork, match_end, mods_error;
    std::vector<std::string> disc_paths;
    std::vector<TovelLauncherCDiscSlot> discs;
    std::vector<const char*> languages;
    const char* serial;
    i32 chords[SHORTCUTS];
};

} // namespace

static void list_discs(const std::vector<fs::path>& discs, GameTexts& texts, TovelLauncherCGameInfo& info) {
    if (discs.size() < 2) return;
    for (const fs::path& disc : discs) texts.disc_paths.push_back(normalize_disc_path_for_launch(disc));
    for (const std::string& path : texts.disc_paths)
        texts.discs.push_back({i32(texts.discs.size()) + 1, nullptr, path.c_str()});
    info.disc_roster = texts.discs.data();
    info.disc_roster_count = i32(texts.discs.size());
    info.persist_setup_discs = [](const char* const* paths, int count) { s_launcher.images.assign(paths, paths + count); };
}

static void describe_shortcuts(const PSXTovelV4::RuntimeConfig& title, GameTexts& texts, TovelLauncherCGameInfo& info) {
    static constexpr const char* LABELS[SHORTCUTS] = {"Rewind", "Save states", "Fast-forward", "Fast-forward toggle"};
    for (const ShortcutSetting& shortcut : SHORTCUT_SETTINGS) texts.chords[shortcut.number] = UserSettings().*shortcut.pad;
    if (const int shortcut = direct_shortcut_of(title); shortcut >= 0) {
        info.direct_shortcut = shortcut + 1;
        texts.chords[shortcut] = direct_shortcut_chord(title);
    }
    info.host_shortcuts_offered = 1;
    info.host_shortcut_labels = LABELS;
    info.host_shortcut_count = SHORTCUTS;
    info.pad_chord_defaults = texts.chords;
    // In tenths: the player can choose from normal speed to five times that.
    info.fast_forward_scale = info.fast_forward_speed = 10;
    info.fast_forward_max = 50;
}

static void describe_picture(const PSXTovelV4::RuntimeConfig& title, TovelLauncherCGameInfo& info) {
    static constexpr const char* RENDERERS[] = {"Software", "OpenGL (Recommended)", "Vulkan"};
    static constexpr const char* WITHOUT_CARD[] = {"Software", "OpenGL", "Vulkan"};
    info.renderer_labels = opengl_has_card() ? RENDERERS : WITHOUT_CARD;
    info.renderer_count = title.offer_vulkan ? 3 : 2;
    info.renderer_offered = info.display_extras_offered = info.vsync_offered = 1;
    if (!opengl_has_card()) info.renderer_note = "No graphics card found for OpenGL. Software is faster.";
    info.linear_filtering_withheld = info.sample_rate_withheld = 1;
    info.render_pipeline_offered = title.offer_render_pipeline;
    info.renderers_with_threads = gr_renderers_with(&GpuFeatures::threads);
}

static void take_match(const TovelLauncherCNetplayLaunch& match, PsxNetplayConfig& net) {
    if (!match.session) return;
    net.enabled = net.via_lobby = 1;
    net.session_id = match.session;
    net.slot = match.slot;
    g_netplay_layer.take_match(&match, &net);
}

static const char* region_label(const std::string& serial) {
    const std::string region = PSXTovelV4::region_from_serial(serial);
    return region == "NTSC-U" ? "(USA)" : region == "PAL" ? "(Europe)" : region == "NTSC-J" ? "(Japan)" : "";
}

// Describes a memory card. If the player chose the card and it is missing, that is reported, because the game will create a new
// one. The default cards aren't reported, because the first game creates them.
static int inspect_card(const char* path, TovelLauncherCMemcard* card) {
    const int told = ae_memcard_inspect(path, card);
    const Start& start = *s_launcher.start;
    const bool is_own = path == own_card(start, 0) || path == own_card(start, 1);
    if (told && !is_own && !*card->problem && !file_exists(path))
        copy_text(card->problem, "Not found (the game will create a new one)");
    return told;
}

static std::string launcher_title(const Start& start, const fs::path& disc) {
    return window_title(start, disc) + " - Launcher";
}

static void describe_game(const Start& start, GameTexts& texts, TovelLauncherCGameInfo& info) {
    info.netplay = g_netplay_layer.pages;
    info.netplay_offered = info.netplay != nullptr;
    texts.match_end = env_text("PSX_MATCH_END");
    texts.mods_error = env_text("PSX_MODS_ERROR");
    for (const char* told_once : {"PSX_MATCH_END", "PSX_MODS_ERROR"}) unsetenv(told_once);
    info.match_end = texts.match_end.c_str();
    info.mods_error = texts.mods_error.c_str();
    const GameConfig& title = start.title;
    const fs::path folder = exe_dir_from_argv(start.argv[0]);
    texts.region = title.region.empty() ? region_label(title.id) : title.region;
    texts.config = folder / "config.ini";
    texts.binds = folder / "keybinds.ini";
    texts.artwork = PSXTovelV4::regional::artwork_folder();
    info.title = g_title_name;
    info.region_label = texts.region.c_str();
    texts.serial = title.id.c_str();
    info.expected_serials = &texts.serial;
    info.expected_serial_count = !title.id.empty();
    info.system_id = "psx";
    info.system_name = "PLAYSTATION";
    info.media_noun = "Disc";
    info.config_ini_path = texts.config.c_str();
    info.binds_path = texts.binds.c_str();
    info.players = title.config_path.empty() ? 2 : std::clamp(title.players, 1, 2);
    info.pad_modes_offered = !title.runtime.lock_mode;
    info.bios_applies = info.hotkeys_offered = info.settings_kept_on_close = 1;
    info.bios_optional = g_own_bios_allowed;
    if (!g_own_bios_allowed) info.bios_name = "PlayStation BIOS";
    describe_picture(title.runtime, info);
    describe_shortcuts(title.runtime, texts, info);
    list_discs(title.discs, texts, info);
    for (const auto& language : title.runtime.languages) texts.languages.push_back(language.label.c_str());
    info.languages = {texts.languages.data(), nullptr, i32(texts.languages.size())};
    info.disc_verify = [](const char* path, TovelLauncherCDiscVerify* disc) {
        const int told = ae_disc_recognize(path, disc);
        if (!told) return told;
        use_mods_for(*s_launcher.start, path); // shows that game's mods on the page "Mods"
        copy_text(disc->artwork, owner_of(s_launcher.start->title, path).name.c_str());
        copy_text(disc->window_title, launcher_title(*s_launcher.start, path).c_str());
        return told;
    };
    info.disc_examined = ae_disc_examined;
    info.game_selected = select_game;
    info.bios_verify = ae_bios_verify;
    if (psx_bios_module_supported()) {
        info.bios_prepare = ae_bios_prepare;
        info.codegen_present = 1; // without this, the launcher doesn't offer it
    }
    info.memcard_inspect = inspect_card;
    info.has_to_close = [] { return int(psx_exit_requested()); };
    if (start.has_mods) info.mod_provider = PSXTovelV4::mod_runtime_launcher_provider();
    info.window_icon_path = psx_window_icon_path();
    info.disc_selection_locked = PSXTovelV4::regional::disc_selection_is_locked();
    info.regional_artwork = texts.artwork.c_str();
    info.quick_controls = title.runtime.quick_controls;
    info.on_television = start.fullscreen;
}

static void offer_tools(TovelLauncherCGameInfo& info) {
    if (dump_converter_exists()) {
        info.prepare_disc = ae_prepare_disc;
        info.setup_action_label = "Convert 2448-byte dump…";
        info.setup_action_note = "Converts a raw dump with 2448 bytes per sector into a MODE2/2352 .bin/.cue.";
    }
    psx_game_codegen_setup_apply(&info);
}

// --- The window ---

static bool has_gamepad() {
    int count = 0;
    SDL_free(SDL_GetGamepads(&count));
    return count > 0;
}

static int run_launcher(Start& start) {
    GameTexts texts;
    TovelLauncherCGameInfo info = {};
    describe_game(start, texts, info);
    offer_tools(info);
    set_up_adapter(start);

    const auto& languages = start.title.runtime.languages;
    TovelLauncherCSettings shown = {};
    const UserSettings settings = describe_settings(start);
    launcher_settings_from(settings, languages, shown);
    if (info.netplay && info.netplay->lobby_url_set && settings.lobby_url.is_chosen)
        info.netplay->lobby_url_set(info.netplay->user_data, settings.lobby_url.value.c_str());
    if (shown.source[0] == SOURCE_GAMEPAD && !*shown.guid[0] && !has_gamepad()) {
        shown.source[0] = SOURCE_KEYBOARD;
        shown.any_pad[0] = true; // use the keyboard until there is a gamepad
    }
    shown.any_pad[1] = second_player_joins(start);
    s_launcher = {&start, shown, "", {}};
    TovelLauncherCSettings edited = shown;
    // This is the disc's path, even if the file is missing.
    const fs::path disc = wanted_disc(start.choices.disc, start.args.disc, start.argv[0]);
    char chosen[1024] = "";
    texts.window_title = launcher_title(start, disc);
    launcher_boot_timing_mark("host:setup_checks_done");
    launcher_boot_timing_mark("host:before_run_window");
    const int result =
        tovel_launcher_run_window(texts.window_title.c_str(), &edited, &info, nullptr, disc.c_str(), chosen, sizeof chosen);
    launcher_boot_timing_mark("host:after_run_window");
    if (result == LAUNCHER_CANNOT_START || result == LAUNCHER_REGIONAL_HANDOFF) return result;

    keep_settings(edited);
    std::string& unsaved = s_launcher.unsaved;
    if (result == LAUNCHER_PLAY && *chosen) { // the chosen disc may not be the one on the command line
        start.args.disc = normalize_disc_path_for_launch(chosen);
        if (start.args.disc != disc && unsaved.empty()) unsaved = keep_disc_choice(start, start.args.disc);
    }
    if (const std::string images = keep_images(start); unsaved.empty()) unsaved = images;
    keep_multitap_in_title(shown, edited, start.title.config_path);
    if (strcmp(shown.bios_path, edited.bios_path)) use_bios(edited.bios_path, start);
    if (start.has_mods) {
        if (result != LAUNCHER_PLAY) psx_mod_save_selection(); // with LAUNCHER_PLAY, the selection has already been saved
        if (unsaved.empty()) unsaved = PSXTovelV4::mod_runtime_unsaved();
    }
    if (result == LAUNCHER_PLAY) take_match(edited.netplay_launch, start.args.netplay);
    if (!unsaved.empty() && result == LAUNCHER_PLAY)
        warn_unsaved(unsaved);
    else if (!unsaved.empty())
        launcher_warning("Settings", "Your settings can't be saved:\n\n" + unsaved);
    for (const int i : {0, 1})
        if (edited.source[i] == SOURCE_GAMEPAD) start.choices.session.input.players[i].instance = u32(edited.pad_id[i]);
    return result;
}

bool has_skipped_launcher(const Start& start) {
    return may_show_launcher(start) && !wants_launcher(start) && session_start_sdl() && has_screen();
}

int show_launcher(Start& start) {
    if (!wants_launcher(start)) return GO_ON;
    launcher_boot_timing_mark("host:before_sdl_init");
    if (!session_start_sdl()) return GO_ON;
    launcher_boot_timing_mark("host:after_sdl_init");
    if (!has_screen() && !start.args.force_launcher) return GO_ON;
    tovel_launcher_set_preserve_sdl(1);
    drives_may_sleep(false);
    const int result = run_launcher(start);
    drives_may_sleep(true);
    switch (result) {
    case LAUNCHER_CLOSED:
        log_info("launcher closed; exiting.");
        SDL_Quit();
        return EXIT_SUCCESS;
    case LAUNCHER_RELAUNCH:
        log_info("relaunch after generate/rebuild");
        SDL_Quit();
        psx_game_codegen_relaunch_or_exit(start.choices.disc.c_str());
    case LAUNCHER_REGIONAL_HANDOFF: SDL_Quit(); return PSXTovelV4::regional::handoff();
    case LAUNCHER_CANNOT_START:
        launcher_warning("Launcher", "The launcher needs OpenGL 3.3, which isn't available. The game will start without "
                                     "it.\n\nTo skip this message, start with --no-launcher.");
    }
    // A Wayland desktop may still send events for the closed window, which crash SDL 2.26, so the game opens a new connection.
    while (SDL_WasInit(SDL_INIT_VIDEO)) SDL_QuitSubSystem(SDL_INIT_VIDEO);
    return GO_ON;
}
