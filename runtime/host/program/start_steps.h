// The steps of start-up and what they hand on.
#pragma once

#include "config/game_config.h"
#include "config/user_settings.h"
#include "runtime/host/boot_program.h"
#include "runtime/host/owner.h"
#include "runtime/host/session.h"
#include "runtime/host/start_args.h"
#include "runtime/include/cpu_state.h"
#include "runtime/include/dispatch_tables.h"
#include "runtime/menu/menu_host.h"

#include <filesystem>
#include <span>

// What no settings file knows, or what was made of the settings for this run.
struct Choices {
    SessionOptions session;
    std::string window_title;        // empty: the disc's
    PsxHostVideoSettings video = {}; // as the run begins
    std::filesystem::path disc;
};

struct Start {
    int argc = 0;
    char** argv = nullptr;
    StartArgs args;
    PSXTovelV4::GameConfig title; // without a config_path: nothing is known of it
    // What holds for this run: the title's wishes, over them the player's, over those what he changes in the launcher. The
    // command line comes last.
    PSXTovelV4::UserSettings settings;
    PSXTovelV4::UserSettings usual; // the title's wishes alone
    Owner owner;                    // of the disc that is chosen so far
    Choices choices;
    std::filesystem::path mods = "mods"; // their folder, from the program's on
    bool has_mods = false;
    const PsxCodeTables* code = nullptr; // what was translated beforehand; null: all runs interpreted
    std::filesystem::path state_folder;  // memory cards and whatever else is kept
    std::filesystem::path disc;          // empty: none
    std::string disc_serial;             // "" when it has none
    std::filesystem::path bios;
    bool fullscreen = false; // game mode: in front of a television
    CPUState* cpu = nullptr;
};

// Each gives GO_ON, or the exit code that the program ends with; it has said why.
enum { GO_ON = -1 };
using StartStep = int (*)(Start& start);
int run_steps(Start& start, std::span<const StartStep> steps); // until one of them ends it

// All of them, the run, and its end; returns the exit code. `last` comes right before the run, for development tools.
int run_program(int argc, char** argv, StartStep last = nullptr);

// In their order; use_mods_of_game once more when the disc is chosen.
int read_environment_file(Start& start);
int speak_utf8(Start& start);
int start_another_region(Start& start);
int begin_log(Start& start);
int doubt_variables(Start& start);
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
int follow_disc(Start& start); // its drive slept, or it was picked just now: nobody could know so far whose it is
int apply_choices(Start& start);
int keep_game_options(Start& start);
int translate_texts(Start& start);
int choose_bios(Start& start);
int translate_bios(Start& start);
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
int bring_mods_to_the_disc(Start& start);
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
std::filesystem::path card_file(const Start& start, int slot); // slot 0 or 1
std::filesystem::path own_card(const Start& start, int slot);  // that one, while the player has chosen none
bool skips_launcher(const Start& start);                       // unless something is amiss
bool has_skipped_launcher(const Start& start);                 // it could have opened, but the player always skips it
std::string window_title(const Start& start, const std::filesystem::path& disc);
std::filesystem::path disc_so_far(const Start& start); // empty unless it is there
// What follows from the settings for this title, once they were read or changed in the launcher.
void take_player_settings(Start& start);
void prefer_fast_renderer(Start& start);      // by that: without a graphics card OpenGL is the slowest
bool second_player_joins(const Start& start); // with the second of two gamepads: a game for two, and nobody chose otherwise

// --- What the player chose for one game (game_settings.cpp) ---
PSXTovelV4::SettingsFiles settings_files(const Start& start); // the owner's
PSXTovelV4::UserSettings read_settings_file(const std::filesystem::path& file,
                                            const PSXTovelV4::UserSettings& usual); // tells faults
// It is the turn of this disc's game: its settings take the place of the last one's.
void take_game_settings(Start& start, const std::filesystem::path& disc);
// Where the title's own disc isn't where its description says, the one that was chosen instead.
void find_remembered_disc(Start& start);
std::string keep_disc_choice(const Start& start, const std::filesystem::path& disc); // returns why it can't be saved; "": it is

// The shortcut that has a gamepad's button of its own in this title, as its number and its chord. -1, and 0: none.
int direct_shortcut_of(const PSXTovelV4::RuntimeConfig& title);
int direct_shortcut_chord(const PSXTovelV4::RuntimeConfig& title);
