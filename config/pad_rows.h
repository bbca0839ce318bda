// The buttons and stick directions of the console's pad, with their names in input.ini and their default controls on a gamepad.
#pragma once

#include <span>
#include <string>

struct PadRow {
    const char* name;   // such as "cross"
    const char* source; // SDL's name, such as "a" or "lefty-"
};

// Returns the 16 buttons, then up, down, left and right of the left stick, then those of the right one.
std::span<const PadRow> pad_rows();

// Returns the content of a new input.ini.
std::string first_input_ini();
