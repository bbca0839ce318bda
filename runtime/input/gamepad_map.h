// What a gamepad's buttons and sticks do. A map has 24 rows, one for each button and stick direction of the console's pad,
// and each row lists the gamepad's buttons and axes that press it. There is one general map, and one for each gamepad that
// has its own in input.ini.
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

extern i32 controller_deadzone, controller_anti_deadzone; // 0 to 32767

// Reads the text of input.ini. Rows that it doesn't contain keep their defaults. Invalid entries are ignored and logged.
void read_gamepad_maps(const std::string& text);

const GamepadMap& controller_map_for(const PlayerInput& player);

// Returns the console's button word, in which pressed buttons are 0. Unless the pad has sticks itself (`analog`), the gamepad's
// sticks press the directions. `taken` has a bit for each of the gamepad's buttons that has to be ignored.
u16 controller_pad_buttons(const GamepadMap& map, SDL_Gamepad* gamepad, bool analog, int deadzone, u32 taken = 0);
// Writes the positions of the left stick (x, y) and of the right stick (x, y), in the format of the console's pad.
void pad_sticks_for(const PlayerInput& player, u8 out[4]);
void psx_stick_to_dualshock(int x, int y, int deadzone, int anti_deadzone, u8* out_x, u8* out_y);
