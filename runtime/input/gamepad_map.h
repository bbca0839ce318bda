// What a gamepad's buttons and sticks mean: 24 rows, one for each button and stick direction of the console's pad, each
// with the sources that press it. One general map, and one for each gamepad that has its own in input.ini.
#pragma once

#include "common/types.h"
#include <string>
#include <vector>

struct SDL_Gamepad;
struct PlayerInput;

struct GamepadSource {
    enum Kind : u32 { BUTTON = 1, AXIS_POSITIVE, AXIS_NEGATIVE };
    Kind kind;
    i32 index; // SDL's number of the button or axis
    bool operator==(const GamepadSource&) const = default;
};
enum : u32 { PAD_ROWS = 24 };
using GamepadMap = std::vector<GamepadSource>[PAD_ROWS];

extern i32 controller_deadzone, controller_anti_deadzone; // of 32767

// Reads the text of input.ini over the defaults. Invalid entries are ignored and logged.
void read_gamepad_maps(const std::string& text);

const GamepadMap& controller_map_for(const PlayerInput& player);

// Returns the console's button word, active low. Sticks press the directions unless the pad has sticks itself. `taken`: the
// gamepad's buttons to ignore, as bits.
u16 controller_pad_buttons(const GamepadMap& map, SDL_Gamepad* gamepad, bool analog, int deadzone, u32 taken = 0);
// Left x and y, right x and y as the console's pad gives them.
void pad_sticks_for(const PlayerInput& player, u8 out[4]);
void psx_stick_to_dualshock(int x, int y, int deadzone, int anti_deadzone, u8* out_x, u8* out_y);
