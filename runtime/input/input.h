// The player's devices in the console's two controller ports. Which device drives which port: players.h; what its
// buttons mean: gamepad_map.h and keybinds.h.
#pragma once

#include "common/types.h"
#include "config/names.h"
#include <string>

// --- Start-up, with SDL's gamepads running and the machine powered on ---
struct InputPlayer {
    std::string device; // "", "keyboard", "auto" (any gamepad), or a gamepad by its GUID
    int mode = PLAYER_BY_GAME;
    int deadzone = -1; // of the sticks, 0 to 32767; -1: as in input.ini
    u32 instance = 0;  // SDL's number for the gamepad, where several are alike; 0: any
};
struct InputOptions {
    // The first player always has the keyboard, too, unless the second one uses it and the first has a gamepad.
    InputPlayer players[2] = {{"auto"}, {""}};
    bool second_joins = false; // if two gamepads are connected, the second player gets one
    int anti_deadzone = 0;     // where the game sees a stick that has just left its dead zone
    bool low_latency = true;   // enables input_sample_again
};
void input_start(const InputOptions& options);
void input_end();

// Reads the bindings; call again after they have changed. Missing files are created with the defaults.
void load_input_config(const std::string& folder);

// --- Once per guest frame, in this order ---
void recover_disconnected_controllers();
void input_frame();              // passes what is held to the serial port
void update_controller_rumble(); // passes the game's motor commands to the gamepads
void input_sample_again();       // reads input again after the frame's wait: it reaches the game a frame earlier
extern int g_low_latency_input;  // 0: input_sample_again does nothing

// --- From the host's events ---
void input_gamepad_added();
void input_gamepad_removed(u32 instance);
void input_gamepad_pressed(u32 instance);

// --- The parts of input_frame ---
void sample_pad_into_sio();
void apply_input_override_to_sio(u16 buttons); // to the first port, with sticks that follow the directions
void env_pad_hold_apply();                     // PSX_HOLD_PADS=bfff,ffff: held whatever else is pressed
