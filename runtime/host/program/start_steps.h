// The steps of start-up, and the data that they share.
#pragma once

#include "config/game_config.h"
#include "config/user_settings.h"
#include "runtime/host/session.h"
#include "runtime/host/start_args.h"
#include "runtime/include/cpu_state.h"
#include "runtime/include/dispatch_tables.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/owner.h"
#include "runtime/window/menu_host.h"

#include <filesystem>
#include <span>

// Values for this run that aren't in a settings file, or that were derived from one.
struct Choices {
    SessionOptions session;
    std::string window_title;        // if empty, the disc's title is used
    PsxHostVideoSettings video = {}; // the settings with which the run begins
    std::filesystem::path disc;
};

struct Start {
    int argc = 0;
    char** argv = nullptr;
    StartArgs args;
    // The game's description. If there is none, its config_path is empty.
    PSXTovelV4::GameConfig title;
    // The settings in effect. They come from the title's defaults, the player's settings, changes made in the launcher and the
    // command line. Each of these overrides the ones before.
    PSXTovelV4::UserSettings settings;
    PSXTovelV4::UserSettings usual; // the title's defaults alone
    Owner owner;                    // owner of the disc that is chosen so far
    Choices choices;
    std::filesystem::path mods = "mods"; // folder with the mods, relative to the program's
    bool has_mods = false;
    // Code that was translated ahead of time. If null, everything is interpreted.
    const PsxCodeTables* code = nullptr;
    std::filesystem::path state_folder; // folder for memory cards, savestates and game options
    std::filesystem::path disc;         // path of the disc; empty if there is none
    std::filesystem::path bios;
    // Set by game mode, which is for a television.
    bool fullscreen = false;
    // Set by game mode to start without the launcher, whatever the settings say.
    bool starts_game = false;
    CPUState* cpu = nullptr;

    // Returns the settings for everything that the game can notice. In a match these are the title's defaults, because all
    // players need the same.
    const PSXTovelV4::UserSettings& guest_settings() const { return args.netplay.enabled ? usual : settings; }
};

// A step of start-up. Returns GO_ON, or the exit code with which the program should end. It has then already said why.
enum { GO_ON = -1 };
using StartStep = int (*)(Start& start);
// Runs the steps until one of them returns an exit code. Returns that code, or GO_ON.
int run_steps(Start& start, std::span<const StartStep> steps);

// Runs all steps and the game, shuts down, and returns the exit code. `last` is an extra step right before the run, for
// development tools.
int run_program(int argc, char** argv, StartStep last = nullptr);

// The steps, in the order in which they run. use_mods_of_game runs again once the disc is chosen.
int read_environment_file(Start& start);
int ensure_utf8_locale(Start& start);
int start_regional_program(Start& start);
int begin_log(Start& start);
int warn_of_unknown_variables(Start& start);
int audit_mods(Start& start);
int check_code_generator(Start& start);
int read_arguments(Start& start);
int report_crashes(Start& start);
int read_title(Start& start);
int read_player_settings(Start& start);
int read_mods(Start& start);
int check_disc_only(Start& start);
int register_bios_images(Start& start);
int look_for_game_mode(Start& start);
int choose_state_folder(Start& start);
int use_mods_of_game(Start& start);
int show_launcher(Start& start);
int choose_disc(Start& start);
int follow_disc(Start& start); // takes the settings of the disc's game, which may only be known now
int apply_choices(Start& start);
int keep_game_options(Start& start);
int translate_texts(Start& start);
int choose_bios(Start& start);
int translate_bios(Start& start);
int list_code_for_mods(Start& start); // plugins are told whether the title lists what they want to change
int activate_mods(Start& start);
int announce_bios(Start& start);
int choose_renderer(Start& start);
int power_on(Start& start);
int watch_own_kernel(Start& start);
int start_overlays(Start& start);
int insert_disc(Start& start);
int expect_game(Start& start);
int apply_title(Start& start);
int describe_screen(Start& start);
int set_up_disc_mods(Start& start);
int plug_in_pads_and_cards(Start& start);
int choose_resolution(Start& start);
int watch_for_freezes(Start& start);
int open_session(Start& start);
int apply_look(Start& start);
int attach_menu(Start& start);
int start_netplay(Start& start);
int plan_bios_calls(Start& start);
int prepare_savestates(Start& start);
int announce_run(Start& start);

// --- Between the steps ---
BootProgram program_on(const Start& start, const std::filesystem::path& disc);
void use_mods_for(const Start& start, const std::filesystem::path& disc);
// Returns the file of the memory card in slot 0 or 1.
std::filesystem::path card_file(const Start& start, int slot);
// Returns the slot's default card, which is used while the player has chosen none.
std::filesystem::path own_card(const Start& start, int slot);
// Returns whether to skip the launcher. Even then, it may open because the disc is missing.
bool skips_launcher(const Start& start);
// Returns whether the launcher could have opened, but was skipped.
bool has_skipped_launcher(const Start& start);
std::string window_title(const Start& start, const std::filesystem::path& disc);
// Returns the path of the chosen disc, or an empty path if the disc can't be reached.
std::filesystem::path chosen_disc(const Start& start);
// Derives what this title needs from the settings. Call after they were read, or changed in the launcher.
void take_player_settings(Start& start);
// Chooses the software renderer if OpenGL has no graphics card. Called by take_player_settings.
void prefer_fast_renderer(Start& start);
// Returns whether a second gamepad joins as player 2. In games for two it does, unless a setting says otherwise.
bool second_player_joins(const Start& start);

// --- What the player chose for one game (game_settings.cpp) ---
// Returns the settings files of the disc's owner.
PSXTovelV4::SettingsFiles settings_files(const Start& start);
// Reads a settings file, and reports errors. `usual` has the defaults.
PSXTovelV4::UserSettings read_settings_file(const std::filesystem::path& file, const PSXTovelV4::UserSettings& usual);
// Replaces the last game's settings with those of the game on this disc.
void take_game_settings(Start& start, const std::filesystem::path& disc);
// If the disc that the title's description names is missing, uses the one that the player chose instead.
void find_remembered_disc(Start& start);
// Saves the choice of a disc. Returns why that isn't possible, or an empty string.
std::string keep_disc_choice(const Start& start, const std::filesystem::path& disc);

// The shortcut that this title puts on a single gamepad button. direct_shortcut_of returns its number, or -1 if there is none.
// direct_shortcut_chord returns the button as a chord, or 0 if there is none.
int direct_shortcut_of(const PSXTovelV4::RuntimeConfig& title);
int direct_shortcut_chord(const PSXTovelV4::RuntimeConfig& title);
