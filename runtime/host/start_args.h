// The command line, and the PSX_ variables that decide how the program starts.
#pragma once

#include "runtime/netplay/netplay.h"

#include <string>

struct StartArgs {
    // Paths and the window's title. All except `bios` are empty if they aren't given.
    std::string bios = "bios/OpenBIOS.BIN";
    bool bios_chosen = false;
    std::string game; // the title's description, game.toml
    std::string disc;
    std::string memcard_dir; // folder for memory cards, savestates and options kept from games
    std::string window_title;

    int renderer = -1;  // value for gr_set_backend, or -1 if not given
    int game_mode = -1; // 0 off, 1 on, -1 detect
    int debug_port = 0; // only psxtovel_debug has a debug server

    bool help = false;     // set if only START_HELP should be shown
    bool headless = false; // nothing is shown, heard or waited for
    bool headless_opengl = false;
    bool hidden_window = false;

    bool launcher_disc_check = false;
    bool force_launcher = false, no_launcher = false;

    PsxNetplayConfig netplay;
};

StartArgs read_start_args(int argc, const char* const* argv);
// Reads a path that may contain unquoted spaces: the longest run of arguments from `at` on that names something that exists.
// Moves `at` to the last argument used.
std::string take_path(int argc, const char* const* argv, int& at);

extern const char START_HELP[]; // the options that players need
