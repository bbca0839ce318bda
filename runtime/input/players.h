// Which of the host's devices drives which port.
#pragma once

#include "common/types.h"
#include "config/names.h"
#include <string>

struct SDL_Gamepad;

enum class PlayerDevice : u32 { none, keyboard, gamepad };

struct PlayerInput {
    PlayerDevice kind = PlayerDevice::none;
    int mode = PLAYER_ANALOG;
    int deadzone = -1; // -1: the general one

    // His gamepad: the one he chose, or else the first he had. While it is away, or he plays alone, it may be another.
    std::string own;      // its GUID; "": any
    u32 own_instance = 0; // SDL's number for it, which tells apart those that are alike; 0: any

    // The one that is open
    SDL_Gamepad* gamepad = nullptr;
    std::string guid;
    u32 instance = 0;   // 0 for none
    bool wheel = false; // the game sees a JogCon

    // As last sent to its motors.
    bool motors_sent = false, motors_refused = false;
    u8 small_motor = 0, large_motor = 0;

    bool plugged_in = false; // the port was told of this player's pad
};
extern PlayerInput g_players[2];

// "", "none", "keyboard", "auto", "gamepad", "controller", or a gamepad's GUID.
void set_player_device(PlayerInput& player, const std::string& device, int mode);
// Lets go of gamepads that are gone, takes new ones, and tells the ports what is plugged in now.
void refresh_player_devices();
void close_player(PlayerInput& player);
// The one that menus and shortcuts obey: the first player's, and while that is away the second one's. May be null.
SDL_Gamepad* leading_gamepad();
// Who plays alone may take up any gamepad: it is his with the first press.
void take_up_gamepad(u32 instance);
void close_spare_gamepads();
// Of the pad in that port, PLAYER_ANALOG or PLAYER_DIGITAL: as the player has it, and as the game found it if a mod decides.
int controller_mode(int port);
int controller_initial_mode(int port);

// PSX_DEV_INPUT=1: every gamepad drives the first port too.
bool dev_any_input_enabled();
