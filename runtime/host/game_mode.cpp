#include "runtime/host/game_mode.h"

#include "platform/environment.h"

#include <cstring>

GameModeInputs game_mode_inputs(int override) {
    return {env_text("PSX_GAME_MODE"), env_text("XDG_CURRENT_DESKTOP"), env_text("GAMESCOPE_WAYLAND_DISPLAY"),
            env_text("SteamGamepadUI"), override};
}

int psx_game_mode_detect(const GameModeInputs* inputs, const char** reason) {
    const auto decide = [reason](const char* why, int on) {
        if (reason) *reason = why;
        return on;
    };
    const auto given = [](const char* text) { return text && *text; };
    if (!inputs) return decide("no environment", 0);
    const GameModeInputs& in = *inputs;
    if (in.override >= 0) return decide(in.override ? "--game-mode" : "--no-game-mode", in.override);
    if (given(in.game_mode)) return decide("PSX_GAME_MODE", strcmp(in.game_mode, "0") != 0);
    if (given(in.desktop) && strstr(in.desktop, "gamescope")) return decide("gamescope session", 1);
    if (given(in.gamescope)) return decide("gamescope session", 1);
    if (given(in.steam) && strcmp(in.steam, "1") == 0) return decide("Steam gamepad session", 1);
    return decide("desktop", 0);
}
