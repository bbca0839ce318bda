// The steps of start-up and what they hand on.
#pragma once

#include "config/game_config.h"
#include "runtime/frame/cadence.h"
#include "runtime/host/session.h"
#include "runtime/host/start_args.h"
#include "runtime/include/cpu_state.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/menu_host.h"
#include "runtime/render/backend.h"

#include <filesystem>
#include <optional>

// What is wanted for this run: by the title, and over that by the player. The command line comes last.
struct Choices {
    SessionOptions session;
    std::string window_title; // empty: the disc's
    PsxHostVideoSettings video = {0, 0, GR_OPENGL, 0, 1, 0, 0, 1000};
    int vsync = VSYNC_ON;
    double fov_scale = 1;
    int volume = 100;
    int shortcut_pads[SHORTCUTS] = {1272, 2040, 1528, 0}; // with Back: right stick, right and left shoulder
    double fast_forward_speed = 4;
    bool fast_forward_toggles = false, low_latency_input = true, multitap_analog = false;
    std::optional<bool> wheel_force;                                // as the title has it
    std::string language;                                           // of the game's texts
    bool bios_calls = false, fast_boot = false, keep_intro = false; // kernel work done by the host
    std::filesystem::path disc;
    bool skip_launcher = false;
    std::filesystem::path cards_folder, cards[2]; // empty: the usual ones
    bool card_enabled[2] = {true, true};
};

struct Start {
    int argc = 0;
    char** argv = nullptr;
    StartArgs args;
    PSXTovelV4::GameConfig title; // without a config_path: nothing is known of it
    Choices choices;
    bool has_mods = false;
    std::filesystem::path state_folder; // memory cards and whatever else is kept
    std::filesystem::path disc;         // empty: none
    std::string disc_serial;            // "" when it has none
    u32 game_entry = 0;                 // of the program on it
    std::filesystem::path bios;
    bool fullscreen = false;
    CPUState* cpu = nullptr;
};

// Each gives GO_ON, or the exit code that the program ends with; it has said why.
enum { GO_ON = -1 };
using StartStep = int (*)(Start& start);

// All of them, the run, and its end; returns the exit code. `last` comes right before the run, for development tools.
int run_program(int argc, char** argv, StartStep last = nullptr);

// In their order.
int read_environment_file(Start& start);
int start_another_region(Start& start);
int begin_log(Start& start);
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
int show_launcher(Start& start);
int apply_choices(Start& start);
int keep_game_options(Start& start);
int translate_texts(Start& start);
int choose_disc(Start& start);
int choose_bios(Start& start);
int translate_bios(Start& start);
int activate_mods(Start& start);
int power_on(Start& start);
int start_overlays(Start& start);
int insert_disc(Start& start);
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
std::filesystem::path card_file(const Start& start, int slot); // slot 0 or 1
bool has_skipped_launcher(const Start& start);                 // it could have opened, but the player always skips it
std::string window_title(const Start& start, const std::filesystem::path& disc);
namespace PSXTovelV4 {
struct UserSettings;
}
void take_player_settings(const PSXTovelV4::UserSettings& settings, Start& start);
// The shortcut that has a gamepad's button of its own in this title, as its number and its chord. -1, and 0: none.
int direct_shortcut_of(const PSXTovelV4::RuntimeConfig& title);
int direct_shortcut_chord(const PSXTovelV4::RuntimeConfig& title);
