// The project of our own title.
#include "runtime/codegen_host/codegen_host.h"

#include <algorithm>
#include <string_view>

constexpr std::string_view SERIAL = "SLZZ-09017";

const CodegenHostConfig kCodegenConfig = {
    "Ember & Eddy",
    "HLVTOVEL_PROJECT_ROOT",
    "HLVTOVEL_BUILD_DIR",
    "HLVTOVEL_FORCE_SETUP",
    "psxtovel/psxtovel_cli.py",
    "guest/title/game.toml",
    "guest/title/game.toml",
    "generated/SLZZ_090.17_dispatch.c",
    "build-release",
    "psxtovel",
    "bin/psxtovel",
    "Uses your disc with the local psxtovel SDK to regenerate generated/, then quits, rebuilds and starts again.",
};

// This is only for our own title, because the setup refuses other games' discs.
void psx_game_codegen_setup_apply(TovelLauncherCGameInfo* info) {
    const char* const* serials = info->expected_serials;
    if (std::count(serials, serials + info->expected_serial_count, SERIAL)) psxtovel_codegen_host_apply(info, &kCodegenConfig);
}
void psx_game_codegen_relaunch_or_exit(const char* disc) { psxtovel_codegen_host_relaunch_or_exit(disc); }
void psx_game_codegen_forward_if_built(int argc, char** argv) {
    psxtovel_codegen_host_forward_if_built(&kCodegenConfig, argc, argv);
}
