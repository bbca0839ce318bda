// Whether the program runs in a desktop session made for gamepads: it then fills the screen.
#pragma once

struct GameModeInputs {
    const char* game_mode; // PSX_GAME_MODE
    const char* desktop;   // XDG_CURRENT_DESKTOP
    const char* gamescope; // GAMESCOPE_WAYLAND_DISPLAY
    const char* steam;     // SteamGamepadUI
    int override;          // from the command line: 0 off, 1 on, -1 not given
};
GameModeInputs game_mode_inputs(int override); // from the environment

// 1: on. `reason`, if given, gets what decided it.
int psx_game_mode_detect(const GameModeInputs* inputs, const char** reason);
