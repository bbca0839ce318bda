// Everything that the launcher shows, in one plain record. The pages read it. A setting that concerns nothing else they change
// themselves, everything else only through the functions here and in the headers beside it:
//
//     settings.h               display, sound, renderer and the like
//     choices.h                settings that are one of several values
//     input.h                  players, pads, captures of keys and buttons, memory cards
//     ../consoles/consoles.h   what only other consoles have
//
// One thread: the launcher's own. Long work of the host runs beside it and arrives through launcher_model_poll_prepare_disc.
#pragma once

#include "launcher/launcher.h"
#include "launcher/mod_provider.h"
#include "launcher/model/netplay.h"
#include "launcher/model/profiles.h"

#include <string>

enum LauncherView {
    VIEW_DASHBOARD,
    VIEW_SETTINGS,
    VIEW_CONTROLLER, // of config_player
    VIEW_NETPLAY,
    VIEW_MODS,
    VIEW_ASSIST_TOOLS,
    VIEW_CREDITS,
    VIEW_LOBBY,
    VIEW_NETPLAY_MODE,
    VIEW_SIGN_IN,
    LAUNCHER_VIEWS
};
constexpr bool is_netplay_view(int view) { return view == VIEW_NETPLAY || (view >= VIEW_LOBBY && view <= VIEW_SIGN_IN); }

enum LauncherAction : u32 { ACTION_NONE, ACTION_PLAY, ACTION_QUIT, ACTION_RELAUNCH };

enum class RomVerdict { none, verified, not_verified, wrong, not_recognized, archive, unreadable };

constexpr u32 LAUNCHER_HOTKEYS = 18, LAUNCHER_CAMERA_KEYS = 12;

struct LauncherGameFile {
    std::string path;          // "": none is selected
    std::string name;          // "(none)"
    std::string size;          // "--"
    bool missing = false;      // it was remembered, and isn't there any more
    std::string prepared_path; // what the game uses instead: patched, or converted
    RomVerdict verdict = RomVerdict::none;
    std::string message; // more about it, for the player

    // Cartridges only.
    std::string sha256, sha1, crc32; // digits; "" before the file was read
    std::string dump_name;
    bool crc32_matches = false, sha256_matches = false, sha1_matches = false;
};

struct LauncherBios {
    bool accepted = false; // can be used now
    bool crc_mismatch = false;
    bool needs_build = false;
    bool overridden = false;     // the host has its own: no choice is shown
    std::string message;         // under the row
    bool change_pending = false; // the player is asked whether the new one is to be built in
    std::string previous_path;   // until then
    bool play_prompt = false;    // PLAY was pressed, and this BIOS can't be used yet
};

struct LauncherMemcard {
    bool inspected = false, formatted = false, drive_is_silent = false;
    u32 used_blocks = 0; // bit n: block n + 1
    std::string error;   // why another card wasn't taken
    std::string problem; // why nothing can be saved there; "": it can
};

struct LauncherJobView { // of the one job that may run
    bool running = false;
    float pulse = 0;     // 0 to 1, for bars without an end
    float progress = -1; // negative: unknown
    std::string title;
    bool closes_after = false; // the player has closed the window
};

struct LauncherSetup {
    bool open = false;        // the wizard is shown
    bool media_step = false;  // else, if the title has it, the step with the build tools
    bool media_ready = false; // something was prepared or built
    bool toolchain_ready = false;
    bool update_available = false, keep_current = false;
    bool automatic_download = false; // offered by hosts that know which tools are the latest
    std::string installed_version, latest_version;
    std::string archive; // of tools, that the player chose
};

struct LauncherCapture { // of the next key or button
    bool active = false;
    u32 target = 0;                // row of the pad, or number of the shortcut
    u32 slot = 0;                  // 1: the alternate key
    bool pad = false;              // a gamepad's button, not a key
    bool assist = false;           // for a host shortcut
    u32 chord = 0;                 // its buttons so far: it ends when the first is released
    bool map_all = false;          // all rows in turn
    u32 step = 0;                  // of map_all
    bool wait_for_release = false; // what is held was meant for the row before
    double began = 0;              // seconds; 0: nobody has looked yet
    int axes_of = 0;               // a gamepad whose axes stood so when the capture began
    int axes[6] = {};
    bool hotkey = false, camera = false;
    u32 hotkey_index = 0, camera_index = 0;
    float left = 0, top = 0, right = 0, bottom = 0; // of the button that waits: the mouse's buttons count there alone
    bool any() const { return active || hotkey || camera; }
};

struct LauncherModPages {
    std::string error;              // what failed last, there or with PLAY
    char search[96] = "";           // of both pages
    int feature = -1, package = -1; // selected, as the provider counts them
    bool feature_is_new = false;    // its list has to scroll there
    bool shows_packages = false;
};

struct LauncherModel {
    // --- The game: the host's record with its gaps filled and its counts checked ---
    TovelLauncherCGameInfo info = {};
    const LauncherProfile* profile = &launcher_default_profile();

    // --- What the player chose: goes back to the host whole ---
    TovelLauncherCSettings settings = {};

    // --- The game's file ---
    LauncherGameFile game;
    bool disc_checked = false; // `disc` holds the host's answer
    TovelLauncherCDiscVerify disc = {};
    bool regional_handoff = false;
    std::string disc_paths[LAUNCHER_DISCS]; // that the player chose
    int disc_slot = -1;                     // -1: the title has one disc

    LauncherBios bios;
    LauncherMemcard cards[2];

    // --- Long work and first-run setup ---
    LauncherJobView job;
    LauncherSetup setup;
    std::string status; // what goes on, or was done
    std::string error;  // what failed last, with the game's file, the BIOS or a build

    // --- Players ---
    int config_player = 0;
    int direct_shortcut = -1; // host shortcut that has a chord of the title's own
    LauncherCapture capture;
    // Filled from the files of bindings (bindings.h).
    std::string key_labels[LAUNCHER_PLAYERS][LAUNCHER_PAD_ROWS], alternate_key_labels[LAUNCHER_PLAYERS][LAUNCHER_PAD_ROWS];
    std::string pad_labels[LAUNCHER_PLAYERS][LAUNCHER_PAD_ROWS];
    std::string hotkey_labels[LAUNCHER_HOTKEYS], camera_labels[LAUNCHER_CAMERA_KEYS];

    // --- The window ---
    int view = VIEW_DASHBOARD;
    LauncherAction action = ACTION_NONE;
    std::string relaunch_path;
    bool confirm_restore_defaults = false, confirm_skip_launcher = false;
    bool confirm_pgo = false, confirm_fmv_timing = false;
    bool confirm_delete_gamepad = false; // of config_player
    LauncherNetplayPages netplay;
    LauncherModPages mods;

    // --- Other consoles ---
    TovelLauncherCTpakInfo tpak_info[LAUNCHER_PAK_PORTS] = {};
    bool tpak_known[LAUNCHER_PAK_PORTS] = {};
    std::string password;
    bool msu1_patch_offered = false, msu1_patch_done = false;
    bool zapper_mouse = true, zapper_crosshair = true;
    std::string patched_rom_sha1, rom_patch_status;
};

// --- Its life ---
// Either record may be null. `rom_path`: the game's file as the host knows it, or null.
void launcher_model_init(LauncherModel* model, const TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info,
                         const char* rom_path);
void launcher_model_commit(const LauncherModel* model, TovelLauncherCSettings* out); // `out` may be null

void launcher_model_set_view(LauncherModel* model, int view);
void launcher_model_open_config(LauncherModel* model, int player); // the controller page of player 0 to 7

// --- Questions to the player ---
bool launcher_model_can_restore_defaults(const LauncherModel* model);
void launcher_model_request_restore_defaults(LauncherModel* model);
void launcher_model_restore_defaults(LauncherModel* model);
void launcher_model_cancel_restore_defaults(LauncherModel* model);
void launcher_model_request_skip_toggle(LauncherModel* model); // asks before it is turned on
void launcher_model_skip_confirm(LauncherModel* model);
void launcher_model_skip_cancel(LauncherModel* model);

// --- Names; "?" past the end ---
const char* launcher_button_name(u32 index); // of pads without a profile
const char* launcher_hotkey_name(u32 index);
const char* launcher_view_name(u32 index);
const char* launcher_model_relay_error_text(const char* id, bool no_connection); // null: none

// --- Which mods are shown ---
bool launcher_mod_feature_concealed(const TovelLauncherCModProvider* provider, const TovelLauncherCModFeature* feature);
bool launcher_mod_feature_listed(const TovelLauncherCModProvider* provider, const TovelLauncherCModFeature* feature);
bool launcher_mod_package_listed(const TovelLauncherCModProvider* provider, const char* package_id);
int launcher_mod_listed_feature_count(const TovelLauncherCModProvider* provider);
bool launcher_mod_fits_game(const TovelLauncherCModProvider* provider, const char* feature_id); // there, and for this game

// --- The game's file ---
void launcher_model_poll_disc(LauncherModel* model);                       // every frame: discs are examined beside the window
void launcher_model_poll_memcards(LauncherModel* model);                   // every frame: their drives may wake up
void launcher_model_set_rom(LauncherModel* model, const char* path);       // null: none
const char* launcher_model_effective_rom_path(const LauncherModel* model); // what the game will use
bool launcher_model_rom_verified(const LauncherModel* model);
bool launcher_model_rom_has_fingerprint(const LauncherModel* model); // there is something to hold it against
std::string launcher_model_rom_headline(const LauncherModel* model); // "Disc verified"
std::string launcher_model_rom_report(const LauncherModel* model);   // some lines, for the clipboard

// --- Titles with several discs: slots from 0 ---
int launcher_model_disc_count(const LauncherModel* model);
int launcher_model_disc_selected(const LauncherModel* model); // -1: there are no slots
int launcher_model_disc_number(const LauncherModel* model,
                               int slot); // as printed on the disc; 0: no such slot
std::string launcher_model_disc_label(const LauncherModel* model, int slot);
const char* launcher_model_disc_path(const LauncherModel* model, int slot);
std::string launcher_model_disc_suggested_name(const LauncherModel* model, int slot); // of its file
bool launcher_model_disc_ready(const LauncherModel* model, int slot);                 // its file opens
int launcher_model_discs_ready_count(const LauncherModel* model);
void launcher_model_select_disc(LauncherModel* model, int slot);
void launcher_model_set_disc_path(LauncherModel* model, int slot, const char* path);
int launcher_model_autofill_sibling_discs(LauncherModel* model); // finds "Disc 2" beside "Disc 1"; how many

// --- BIOS; the empty path is the built-in one ---
bool launcher_model_bios_applies(const LauncherModel* model); // there is a choice
bool launcher_model_bios_missing(const LauncherModel* model);
void launcher_model_refresh_bios_status(LauncherModel* model);
void launcher_model_set_bios_path(LauncherModel* model, const char* path);     // without any question
void launcher_model_request_bios_path(LauncherModel* model, const char* path); // as the player wishes
void launcher_model_bios_confirm_accept(LauncherModel* model);
void launcher_model_bios_confirm_cancel(LauncherModel* model);

bool launcher_model_bios_blocks_play(const LauncherModel* model);
void launcher_model_bios_play_prompt(LauncherModel* model);
void launcher_model_bios_play_cancel(LauncherModel* model);
void launcher_model_bios_play_use_openbios(LauncherModel* model);
void launcher_model_bios_play_generate(LauncherModel* model);

bool launcher_model_bios_prepare_available(const LauncherModel* model);
const char* launcher_model_bios_prepare_title(const LauncherModel* model);
const char* launcher_model_bios_prepare_note(const LauncherModel* model);
const char* launcher_model_bios_prepare_button(const LauncherModel* model);

// --- First-run setup ---
bool launcher_model_setup_media_confirm_only(const LauncherModel* model);
bool launcher_model_setup_needs_bios_regen(const LauncherModel* model);
const char* launcher_model_setup_bios_regen_blocker(const LauncherModel* model); // null: nothing is in the way
bool launcher_model_can_start_bios_regen(const LauncherModel* model);
void launcher_model_setup_start_bios_regen(LauncherModel* model);
bool launcher_model_can_advance_toolchain(const LauncherModel* model);
void launcher_model_skip_toolchain_update(LauncherModel* model);
bool launcher_model_can_finish_setup(const LauncherModel* model);
void launcher_model_finish_setup(LauncherModel* model);

// --- What may be done now ---
bool launcher_model_can_launch(const LauncherModel* model);
bool launcher_model_can_open_mods(const LauncherModel* model);
bool launcher_model_netplay_available(const LauncherModel* model);
bool launcher_model_netplay_disc_ok(const LauncherModel* model);

// --- Long work: one job at a time; each does nothing while one runs ---
void launcher_model_start_prepare_disc(LauncherModel* model, const char* path);
void launcher_model_start_convert_dump(LauncherModel* model, const char* path); // and selects what it became
void launcher_model_start_rebuild(LauncherModel* model);
void launcher_model_start_ensure_toolchain(LauncherModel* model);
void launcher_model_begin_bios_prepare(LauncherModel* model);
void launcher_model_request_pgo_optimize(LauncherModel* model); // asks first
void launcher_model_pgo_confirm_accept(LauncherModel* model);
void launcher_model_pgo_confirm_cancel(LauncherModel* model);
void launcher_model_request_fmv_timing_optimize(LauncherModel* model);
void launcher_model_fmv_timing_confirm_accept(LauncherModel* model);
void launcher_model_fmv_timing_confirm_cancel(LauncherModel* model);
void launcher_model_poll_prepare_disc(LauncherModel* model); // every frame: progress, and what came of it
void launcher_jobs_finish();                                 // before the window goes: waits for the job

// --- Files that the player chooses ---
bool file_opens(const std::string& path);
// False, and the player is told: cut to the length of a setting's field it would name another file.
bool path_fits(const char* path, std::string& error);
void remember_cartridge(const LauncherModel* model, const std::string& path); // for the next runs (config/remembered.h)
