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

    // The player's own gamepad: the chosen one, or else the first. `gamepad` may be another while that is unplugged, or when
    // there is only one player.
    std::string own;      // its GUID; "": any
    u32 own_instance = 0; // SDL's number for it, in case several are alike; 0: any

    // The gamepad that is open.
    SDL_Gamepad* gamepad = nullptr;
    std::string guid;
    u32 instance = 0;   // 0 for none
    bool wheel = false; // the game sees a JogCon

    // What was last sent to its motors.
    bool motors_sent = false, motors_refused = false;
    u8 small_motor = 0, large_motor = 0;

    bool plugged_in = false; // the port has been set up for this player's pad
};
extern PlayerInput g_players[2];

// `device`: "", "none", "keyboard", "auto", "gamepad", "controller", or a gamepad's GUID.
void set_player_device(PlayerInput& player, const std::string& device, int mode);
// Closes gamepads that are gone, opens new ones, and updates what is plugged into the ports.
void refresh_player_devices();
void close_player(PlayerInput& player);
// The gamepad that controls menus and shortcuts: the first player's, or the second one's while that is unplugged. May be null.
SDL_Gamepad* leading_gamepad();
// With one player, pressing a button on any gamepad switches to that gamepad.
void take_up_gamepad(u32 instance);
void close_spare_gamepads();
// Return PLAYER_ANALOG or PLAYER_DIGITAL for the pad in that port: the mode now, and the mode when it is plugged in, which a
// mod may decide.
int controller_mode(int port);
int controller_initial_mode(int port);

// PSX_DEV_INPUT=1: every gamepad drives the first port too.
bool dev_any_input_enabled();
