// What there is to press on the console's pad, as input.ini names it, and what presses it on a gamepad until someone
// says otherwise.
#pragma once

#include <span>
#include <string>

struct PadRow {
    const char* name;   // "cross"
    const char* source; // SDL's name: "a", "lefty-"
};
std::span<const PadRow> pad_rows(); // 16 buttons; up, down, left and right of the left stick, then of the right one

std::string first_input_ini(); // while the player has none
