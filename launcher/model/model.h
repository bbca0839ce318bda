// The model is one plain record with everything that the launcher shows. The pages read it. They change independent settings
// and the state of their dialogs directly, and most other things through the functions in this header and in these:
//
//     settings.h               display, sound, renderer and the like
//     choices.h                settings that are one of several values
//     input.h                  players, pads, captures of keys and buttons, memory cards
//     ../consoles/consoles.h   features that only other consoles have
//
// Use the model only on the launcher's own thread. The host's long operations run on another thread, and
// launcher_model_poll_prepare_disc fetches their results.
#pragma once

#include "launcher/launcher.h"
#include "launcher/mod_provider.h"
#include "launcher/model/netplay.h"
#include "launcher/model/profiles.h"

#include <string>

enum LauncherView {
    VIEW_DASHBOARD,
    VIEW_SETTINGS,
    VIEW_CONTROLLER, // the controller page of the player in config_player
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
    std::string path;          // "" if no file is selected
    std::string name;          // name of the file, or "(none)"
    std::string size;          // size as text, or "--" if it is unknown
    bool missing = false;      // set if the file can't be found, or if its drive doesn't answer
    std::string prepared_path; // the patched or converted file that the game uses instead
    RomVerdict verdict = RomVerdict::none;
    std::string message; // details for the player

    // Only for cartridges.
    std::string sha256, sha1, crc32; // in hexadecimal; "" until the file has been read
    std::string dump_name;
    bool crc32_matches = false, sha256_matches = false, sha1_matches = false;
};

struct LauncherBios {
    bool accepted = false; // set if the BIOS can be used now
    bool crc_mismatch = false;
    bool needs_build = false;
    bool overridden = false;     // set if the host has its own BIOS, so that no choice is shown
    std::string message;         // text under the BIOS row
    bool change_pending = false; // set while the player is asked whether to build in the new BIOS
    std::string previous_path;   // path that is restored if the player declines
    bool play_prompt = false;    // set if PLAY was pressed but this BIOS can't be used yet
};

struct LauncherMemcard {
    bool inspected = false, formatted = false, drive_is_silent = false;
    u32 used_blocks = 0; // bit n is set if block n + 1 is used
    std::string error;   // why another card was refused or couldn't be created
    std::string problem; // why nothing can be saved on the card; "" if saving works
};

// The state of the host's long operation. Only one runs at a time.
struct LauncherJobView {
    bool running = false;
    float pulse = 0;     // position of progress bars without a known end, from 0 to 1
    float progress = -1; // 0 to 1, or negative if it is unknown
    std::string title;
    // Set if the player has closed the window. The window stays open until the job ends.
    bool closes_after = false;
};

struct LauncherSetup {
    bool open = false;        // set while the wizard is shown
    bool media_step = false;  // false during the step with the build tools, which some titles have
    bool media_ready = false; // set once something was prepared or built
    bool toolchain_ready = false;
    bool update_available = false, keep_current = false;
    bool automatic_download = false; // set if the tools will be downloaded; the player can turn it off
    std::string installed_version, latest_version;
    std::string archive; // path of an archive with the tools, chosen by the player
};

// The capture of the next key or button.
struct LauncherCapture {
    bool active = false;
    u32 target = 0;                // row of the pad, or number of the shortcut
    u32 slot = 0;                  // 1 for the alternate key
    bool pad = false;              // set if a gamepad button is captured, false for a key
    bool assist = false;           // set if the input is for a host shortcut, not for a player's pad
    u32 chord = 0;                 // mask of the buttons held so far; complete once the first is released
    bool map_all = false;          // set while all rows are bound in turn
    u32 step = 0;                  // number of rows that map_all has finished
    bool wait_for_release = false; // set until the buttons that were held at its start are released
    double began = 0;              // time in seconds from which the time limit counts; 0 if it wasn't polled yet
    int axes_of = 0;               // id of the gamepad whose axis positions at the start are in `axes`
    int axes[6] = {};
    bool hotkey = false, camera = false;
    u32 hotkey_index = 0, camera_index = 0;
    // The area of the waiting button. Mouse buttons are only captured inside it.
    float left = 0, top = 0, right = 0, bottom = 0;
    bool any() const { return active || hotkey || camera; }
};

struct LauncherModPages {
    std::string error;              // the last error, on these pages or after PLAY
    char search[96] = "";           // text of the search field, which both pages share
    int feature = -1, package = -1; // selected entries, by the provider's numbers
    bool feature_is_new = false;    // set if the list has to scroll to the selected feature
    bool shows_packages = false;
};

struct LauncherModel {
    // --- The game: the host's record, with defaults filled in and counts checked ---
    TovelLauncherCGameInfo info = {};
    const LauncherProfile* profile = &launcher_default_profile();

    // --- What the player chose: returned to the host as a whole ---
    TovelLauncherCSettings settings = {};

    // --- The game's file ---
    LauncherGameFile game;
    bool disc_checked = false; // set once `disc` has the host's answer
    TovelLauncherCDiscVerify disc = {};
    bool regional_handoff = false;
    std::string disc_paths[LAUNCHER_DISCS]; // paths that the player chose
    int disc_slot = -1;                     // -1 if the title has only one disc

    LauncherBios bios;
    LauncherMemcard cards[2];

    // --- Long work and first-run setup ---
    LauncherJobView job;
    LauncherSetup setup;
    std::string status; // what is being done, or was done last
    std::string error;  // the last error, for example about the game's file, the BIOS or a build

    // --- Players ---
    int config_player = 0;
    int direct_shortcut = -1; // number of the shortcut that the title puts on a single gamepad button, or -1
    LauncherCapture capture;
    // The labels of the bindings, read from their files (bindings.h).
    std::string key_labels[LAUNCHER_PLAYERS][LAUNCHER_PAD_ROWS], alternate_key_labels[LAUNCHER_PLAYERS][LAUNCHER_PAD_ROWS];
    std::string pad_labels[LAUNCHER_PLAYERS][LAUNCHER_PAD_ROWS];
    std::string hotkey_labels[LAUNCHER_HOTKEYS], camera_labels[LAUNCHER_CAMERA_KEYS];
    bool has_unsaved_binds = false; // set if the last change of a key or button couldn't be saved

    // --- The window ---
    int view = VIEW_DASHBOARD;
    LauncherAction action = ACTION_NONE;
    std::string relaunch_path;
    bool confirm_restore_defaults = false, confirm_skip_launcher = false;
    bool confirm_pgo = false, confirm_fmv_timing = false;
    bool confirm_delete_gamepad = false; // set while the player is asked whether to delete the gamepad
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

// --- Start and end ---
// Prepares the model for the launcher's window. Either record may be null. `rom_path` is the path of the game's file as the
// host knows it, or null.
void launcher_model_init(LauncherModel* model, const TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info,
                         const char* rom_path);
// Copies the settings to `out`, which may be null.
void launcher_model_commit(const LauncherModel* model, TovelLauncherCSettings* out);

void launcher_model_set_view(LauncherModel* model, int view);
void launcher_model_open_config(LauncherModel* model, int player); // opens the controller page of a player from 0 to 7

// --- Questions to the player ---
bool launcher_model_can_restore_defaults(const LauncherModel* model);
void launcher_model_request_restore_defaults(LauncherModel* model);
void launcher_model_restore_defaults(LauncherModel* model);
void launcher_model_cancel_restore_defaults(LauncherModel* model);
void launcher_model_request_skip_toggle(LauncherModel* model); // asks the player before the setting is turned on
void launcher_model_skip_confirm(LauncherModel* model);
void launcher_model_skip_cancel(LauncherModel* model);

// --- Names; the functions return "?" for an invalid index ---
const char* launcher_button_name(u32 index); // returns a button's name on pads without a profile
const char* launcher_hotkey_name(u32 index);
const char* launcher_view_name(u32 index);
// Returns null if there is no text for the error.
const char* launcher_model_relay_error_text(const char* id, bool no_connection);

// --- Which mods are shown ---
bool launcher_mod_feature_concealed(const TovelLauncherCModProvider* provider, const TovelLauncherCModFeature* feature);
bool launcher_mod_feature_listed(const TovelLauncherCModProvider* provider, const TovelLauncherCModFeature* feature);
bool launcher_mod_package_listed(const TovelLauncherCModProvider* provider, const char* package_id);
int launcher_mod_listed_feature_count(const TovelLauncherCModProvider* provider);
// Returns whether this game has the feature, and the feature has no diagnostic.
bool launcher_mod_feature_works(const TovelLauncherCModProvider* provider, const char* feature_id);

// --- The game's file ---
// Call every frame, because discs are examined on another thread.
void launcher_model_poll_disc(LauncherModel* model);
// Call every frame, because the drives of the cards may wake up.
void launcher_model_poll_memcards(LauncherModel* model);
void launcher_model_set_rom(LauncherModel* model, const char* path);       // a null path selects no file
const char* launcher_model_effective_rom_path(const LauncherModel* model); // returns the file that the game will use
bool launcher_model_rom_verified(const LauncherModel* model);
// Returns whether there is a known fingerprint to compare with.
bool launcher_model_rom_has_fingerprint(const LauncherModel* model);
std::string launcher_model_rom_headline(const LauncherModel* model); // returns a text like "Disc verified"
std::string launcher_model_rom_report(const LauncherModel* model);   // returns several lines for the clipboard

// --- Titles with several discs: slots from 0 ---
int launcher_model_disc_count(const LauncherModel* model);
int launcher_model_disc_selected(const LauncherModel* model); // returns -1 if there are no slots
// Returns the number that is printed on the disc, or 0 if there is no such slot.
int launcher_model_disc_number(const LauncherModel* model, int slot);
std::string launcher_model_disc_label(const LauncherModel* model, int slot);
const char* launcher_model_disc_path(const LauncherModel* model, int slot);
std::string launcher_model_disc_suggested_name(const LauncherModel* model, int slot); // returns the file name to look for
// Returns whether the disc's file can be opened.
bool launcher_model_disc_ready(const LauncherModel* model, int slot);
int launcher_model_discs_ready_count(const LauncherModel* model);
void launcher_model_select_disc(LauncherModel* model, int slot);
void launcher_model_set_disc_path(LauncherModel* model, int slot, const char* path);
// Looks for discs such as "Disc 2" next to "Disc 1". Returns how many it has found.
int launcher_model_autofill_sibling_discs(LauncherModel* model);

// --- BIOS; the empty path is the built-in one ---
bool launcher_model_bios_applies(const LauncherModel* model); // returns whether the player can choose a BIOS
bool launcher_model_bios_missing(const LauncherModel* model);
void launcher_model_refresh_bios_status(LauncherModel* model);
void launcher_model_set_bios_path(LauncherModel* model, const char* path);     // sets the path without asking the player
void launcher_model_request_bios_path(LauncherModel* model, const char* path); // asks before building in the BIOS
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
// Returns why the BIOS can't be built into the program now, or null if nothing prevents it.
const char* launcher_model_setup_bios_regen_blocker(const LauncherModel* model);
bool launcher_model_can_start_bios_regen(const LauncherModel* model);
void launcher_model_setup_start_bios_regen(LauncherModel* model);
bool launcher_model_can_advance_toolchain(const LauncherModel* model);
void launcher_model_skip_toolchain_update(LauncherModel* model);
bool launcher_model_can_finish_setup(const LauncherModel* model);
void launcher_model_finish_setup(LauncherModel* model);

// --- Which actions are possible now ---
bool launcher_model_can_launch(const LauncherModel* model);
bool launcher_model_can_open_mods(const LauncherModel* model);
bool launcher_model_netplay_available(const LauncherModel* model);
bool launcher_model_netplay_disc_ok(const LauncherModel* model);

// --- Long work; these functions start nothing while another job is running ---
void launcher_model_start_prepare_disc(LauncherModel* model, const char* path);
void launcher_model_start_convert_dump(LauncherModel* model, const char* path); // also selects the converted file
void launcher_model_start_rebuild(LauncherModel* model);
void launcher_model_start_ensure_toolchain(LauncherModel* model);
void launcher_model_begin_bios_prepare(LauncherModel* model);
void launcher_model_request_pgo_optimize(LauncherModel* model); // asks the player first
void launcher_model_pgo_confirm_accept(LauncherModel* model);
void launcher_model_pgo_confirm_cancel(LauncherModel* model);
void launcher_model_request_fmv_timing_optimize(LauncherModel* model);
void launcher_model_fmv_timing_confirm_accept(LauncherModel* model);
void launcher_model_fmv_timing_confirm_cancel(LauncherModel* model);
// Call every frame. Shows the job's progress, and applies its result at the end.
void launcher_model_poll_prepare_disc(LauncherModel* model);
// Waits for the running job. Call it before the window closes.
void launcher_jobs_finish();

// --- Files that the player chooses ---
bool file_opens(const std::string& path);
// Returns false and sets `error` if the path is too long for the field of a setting. If it were cut to fit, it would name
// another file.
bool path_fits(const char* path, std::string& error);
// Remembers the file for the next runs (config/remembered.h).
void remember_cartridge(const LauncherModel* model, const std::string& path);
