// Lets players build a program of their own from the launcher: translates the game's code from their disc, rebuilds the program
// with this machine's tools, and starts it.
//
// The project's own script (psxtovel/psxtovel_cli.py) and CMake do the work. ./play passes their location; a program that finds
// no project doesn't offer any of this.
#pragma once

#include "launcher/launcher.h"

struct CodegenHostConfig {
    const char* display_name;     // name of the game
    const char* project_root_env; // environment variable with the project's folder
    const char* build_dir_env;    // environment variable with the build's folder
    const char* force_setup_env;  // environment variable that opens the setup in any case
    const char* cli_relpath;      // this path and the next four are relative to the project's folder
    const char* project_marker;
    const char* config_relpath;
    const char* game_dispatch; // file that only exists if the game's code has been translated
    const char* build_dir_name;
    const char* cmake_target;        // if this or exe_basename is null, the launcher offers no builds
    const char* exe_basename;        // path of the program, relative to the build's folder
    const char* desc_helper_rebuild; // the setup's description of a rebuild
};
extern const CodegenHostConfig kCodegenConfig;

// Tells the launcher whether it can offer to translate the game's code and rebuild the program, and whether that has to be
// done first.
void psxtovel_codegen_host_apply(TovelLauncherCGameInfo* info, const CodegenHostConfig* config);
// Call this after LAUNCHER_RELAUNCH. Replaces this process with the program or script that the launcher chose, or
// exits with code 1.
[[noreturn]] void psxtovel_codegen_host_relaunch_or_exit(const char* disc);
// If the arguments contain --setup-selfcheck, prints what was found as JSON, and ends the program.
void psxtovel_codegen_host_forward_if_built(const CodegenHostConfig* config, int argc, char** argv);
int psxtovel_codegen_host_sources_missing(const CodegenHostConfig* config);

// The same functions for our own title.
void psx_game_codegen_setup_apply(TovelLauncherCGameInfo* info);
[[noreturn]] void psx_game_codegen_relaunch_or_exit(const char* disc);
void psx_game_codegen_forward_if_built(int argc, char** argv);
