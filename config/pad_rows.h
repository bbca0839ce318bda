// The buttons and stick directions of the console's pad, with their names in input.ini and their default controls on a gamepad.
#pragma once

#include <span>
#include <string>

struct PadRow {
    const char* name;   // "cross"
    const char* source; // SDL's name: "a", "lefty-"
};
std::span<const PadRow> pad_rows(); // 16 buttons; up, down, left and right of the left stick, then of the right one

std::string first_input_ini(); // what a new file contains
