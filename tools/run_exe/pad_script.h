// Presses buttons by a script such as "60: start; 70:; 200: cross + up". Each entry sets which buttons are held from that frame
// on, counted from power-on. Entries end with a line break or a semicolon; # starts a comment.
#pragma once

#include "common/types.h"
#include <string>
#include <vector>

struct PadScriptEntry {
    u64 frame;
    u16 buttons; // active low
};

// `argument` is the name of a file, or the script itself. Returns false if the script isn't valid, with the reason in `error`.
bool read_pad_script(const std::string& argument, std::vector<PadScriptEntry>& out, std::string& error);

u16 pad_script_buttons(const std::vector<PadScriptEntry>& script, u64 frame);
