// Detects whether the program runs in a desktop session that is made for gamepads. It then fills the screen.
#pragma once

struct GameModeInputs {
    const char* game_mode; // value of PSX_GAME_MODE
    const char* desktop;   // value of XDG_CURRENT_DESKTOP
    const char* gamescope; // value of GAMESCOPE_WAYLAND_DISPLAY
    const char* steam;     // value of SteamGamepadUI
    int override;          // from the command line: 0 off, 1 on, -1 not given
};
// Reads the inputs from the environment.
GameModeInputs game_mode_inputs(int override);

// Returns 1 if game mode is on. If `reason` isn't null, it receives what decided that.
int psx_game_mode_detect(const GameModeInputs* inputs, const char** reason);
