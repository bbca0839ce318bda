// The player's devices in the console's two controller ports. players.h decides which device drives which port. gamepad_map.h
// and keybinds.h define what buttons and keys do.
#pragma once

#include "common/types.h"
#include "config/names.h"
#include <string>

// --- Start-up, with SDL's gamepads running and the machine powered on ---
struct InputPlayer {
    // One of "", "keyboard", "auto" (any gamepad), or the GUID of a gamepad.
    std::string device;
    int mode = PLAYER_BY_GAME;
    int deadzone = -1; // dead zone of the sticks, 0 to 32767; -1 for the value in input.ini
    // SDL's number for the gamepad, which distinguishes gamepads with the same GUID; 0 for any.
    u32 instance = 0;
};
struct InputOptions {
    // The first player always has the keyboard as well, unless the first player has a gamepad and the
    // second one uses the keyboard.
    InputPlayer players[2] = {{"auto"}, {""}};
    bool second_joins = false; // the second player gets a gamepad if two are connected
    // Position at which the game sees a stick that has just left its dead zone, from 0 to 32767.
    int anti_deadzone = 0;
    bool low_latency = true; // enables input_sample_again
};
void input_start(const InputOptions& options);
void input_end();

// Reads the bindings. Call it again after they have changed. If a file is missing, it is created with the defaults.
void load_input_config(const std::string& folder);

// --- Once per guest frame, in this order ---
void recover_disconnected_controllers();
void input_frame();              // passes the controls that are held to the serial port
void update_controller_rumble(); // passes the game's motor commands to the gamepads
// Reads the input again after the frame's wait, so that it reaches the game a frame earlier.
void input_sample_again();
extern int g_low_latency_input; // if 0, input_sample_again does nothing

// --- From the host's events ---
void input_gamepad_added();
void input_gamepad_removed(u32 instance);
void input_gamepad_pressed(u32 instance);

// --- The parts of input_frame ---
void sample_pad_into_sio();
// Sets the buttons of the first port's pad. If the pad has sticks, its left stick is pushed in the direction of the pressed
// direction buttons.
void apply_input_override_to_sio(u16 buttons);
// Holds the buttons that PSX_HOLD_PADS names for the two ports (such as bfff,ffff), whatever else is pressed.
void env_pad_hold_apply();
