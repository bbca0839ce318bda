// The launcher's way to a program of the player's own: translates the game's code from their disc, builds the program anew
// with the tools of this machine, and starts it.
//
// The work is done by the project's own script (psxtovel/psxtovel_cli.py) and CMake. ./play says where they are; a program that
// was started in another way simply doesn't offer any of this.
#pragma once

#include "launcher/launcher.h"

struct CodegenHostConfig {
    const char* display_name;     // the game's
    const char* project_root_env; // environment variables that name the project's folder and the build's...
    const char* build_dir_env;
    const char* force_setup_env; // ...and open the setup in any case
    const char* cli_relpath;     // these are seen from the project's folder
    const char* project_marker;
    const char* config_relpath;
    const char* game_dispatch; // there when the game's code was translated
    const char* build_dir_name;
    const char* cmake_target;        // without this and the next there is no host
    const char* exe_basename;        // in the build's folder
    const char* desc_helper_rebuild; // what the setup says about it
};
extern const CodegenHostConfig kCodegenConfig;

// Fills in what the launcher can offer.
void psxtovel_codegen_host_apply(TovelLauncherCGameInfo* info, const CodegenHostConfig* config);
// After LAUNCHER_RELAUNCH: becomes what the launcher chose, or ends the program with exit code 1.
[[noreturn]] void psxtovel_codegen_host_relaunch_or_exit(const char* disc);
// With --setup-selfcheck among the arguments: prints what was found, as JSON, and ends the program.
void psxtovel_codegen_host_forward_if_built(const CodegenHostConfig* config, int argc, char** argv);
int psxtovel_codegen_host_sources_missing(const CodegenHostConfig* config);

// The same for our title.
void psx_game_codegen_setup_apply(TovelLauncherCGameInfo* info);
[[noreturn]] void psx_game_codegen_relaunch_or_exit(const char* disc);
void psx_game_codegen_forward_if_built(int argc, char** argv);
