// Options that the player sets in the game's own menus, kept from one run to the next: variables in guest memory that the title
// lists in game_options.toml. The game's first store to a variable writes the saved value instead; when the program ends, the
// current values are saved.
#pragma once

#include "config/game_options.h"

// Reads what was saved. `file` has a line "name=value" for each option.
void game_options_configure(const std::string& file, const std::vector<PSXTovelV4::GameOption>& options);
void game_options_save_now();
// Returns what the game's first store to an option should write: the saved value, or `value` if there is none.
u32 psx_game_option_store(u32 address, u32 value);
std::string game_options_debug_json();
