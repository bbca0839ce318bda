// Lets players build a program of their own from the launcher: translates the game's code from their disc, rebuilds the program
// with this machine's tools, and starts it.
//
// The project's own script (psxtovel/psxtovel_cli.py) and CMake do the work. ./play passes their location; a program that finds
// no project doesn't offer any of this.
#pragma once

#include "launcher/launcher.h"

struct CodegenHostConfig {
    const char* display_name;     // the game's
    const char* project_root_env; // environment variables that name the project's folder and the build's...
    const char* build_dir_env;
    const char* force_setup_env; // ...and open the setup in any case
    const char* cli_relpath;     // this and the next four are relative to the project's folder
    const char* project_marker;
    const char* config_relpath;
    const char* game_dispatch; // exists if the game's code has been translated
    const char* build_dir_name;
    const char* cmake_target;        // if this or the next is missing, nothing is offered
    const char* exe_basename;        // in the build's folder
    const char* desc_helper_rebuild; // the setup's description of a rebuild
};
extern const CodegenHostConfig kCodegenConfig;

// Fills in what the launcher can offer.
void psxtovel_codegen_host_apply(TovelLauncherCGameInfo* info, const CodegenHostConfig* config);
// Call after LAUNCHER_RELAUNCH: replaces this process with what the launcher chose, or ends the program with exit code 1.
[[noreturn]] void psxtovel_codegen_host_relaunch_or_exit(const char* disc);
// With --setup-selfcheck among the arguments: prints what was found, as JSON, and ends the program.
void psxtovel_codegen_host_forward_if_built(const CodegenHostConfig* config, int argc, char** argv);
int psxtovel_codegen_host_sources_missing(const CodegenHostConfig* config);

// The same for our title.
void psx_game_codegen_setup_apply(TovelLauncherCGameInfo* info);
[[noreturn]] void psx_game_codegen_relaunch_or_exit(const char* disc);
void psx_game_codegen_forward_if_built(int argc, char** argv);
