// Keeps options that the player sets in the game's own menus from one run to the next. These options are variables in guest
// memory, which the title lists in game_options.toml, together with the instructions that store their first values. These
// instructions write the saved values instead. When the program ends, the current values are saved.
#pragma once

#include "config/game_options.h"

// Reads the saved values. `file` contains a line "name=value" for each option.
void game_options_configure(const std::string& file, const std::vector<PSXTovelV4::GameOption>& options);
void game_options_save_now();
// Returns the value that the game's first store to an option should write. This is the saved value, or
// `value` if there is none.
u32 psx_game_option_store(u32 address, u32 value);
std::string game_options_debug_json();
