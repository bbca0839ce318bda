// Determines which of the host's devices drives which port.
#pragma once

#include "common/types.h"
#include "config/names.h"
#include <string>

struct SDL_Gamepad;

enum class PlayerDevice : u32 { none, keyboard, gamepad };

struct PlayerInput {
    PlayerDevice kind = PlayerDevice::none;
    int mode = PLAYER_ANALOG;
    int deadzone = -1; // -1 for the general dead zone

    // The player's own gamepad: the one that was chosen, or else the first one that was used. `gamepad` may be another one
    // while the player's own is unplugged, or when there is only one player.
    std::string own; // its GUID; empty if any gamepad will do
    // SDL's number for that gamepad, which distinguishes gamepads with the same GUID; 0 for any.
    u32 own_instance = 0;

    // The gamepad that is open now, or null.
    SDL_Gamepad* gamepad = nullptr;
    std::string guid;
    u32 instance = 0;   // SDL's number for the open gamepad; 0 for none
    bool wheel = false; // true if the game sees the gamepad as a JogCon

    // What was last sent to the gamepad's motors.
    bool motors_sent = false, motors_refused = false;
    u8 small_motor = 0, large_motor = 0;

    bool plugged_in = false; // the port has been set up for this player's pad
};
extern PlayerInput g_players[2];

// Chooses a player's device. `device` is "", "none", "keyboard", "auto", "gamepad", "controller", or the GUID of a gamepad.
void set_player_device(PlayerInput& player, const std::string& device, int mode);
// Closes gamepads that are gone, opens new ones, and updates what is plugged into the ports.
void refresh_player_devices();
void close_player(PlayerInput& player);
// Returns the gamepad that controls menus and shortcuts, or null. This is the first player's gamepad, or the second player's
// while the first one's is unplugged.
SDL_Gamepad* leading_gamepad();
// Switches to another gamepad when one of its buttons is pressed. Does nothing if both players use gamepads.
void take_up_gamepad(u32 instance);
void close_spare_gamepads();
// Return PLAYER_ANALOG or PLAYER_DIGITAL for the pad in that port. The first function returns the mode now. The second one
// returns the mode in which the pad is plugged in, which a mod may decide.
int controller_mode(int port);
int controller_initial_mode(int port);

// Returns whether every gamepad drives the first port, too (PSX_DEV_INPUT=1).
bool dev_any_input_enabled();
