// Options of mods in a running game. The functions are in plugin_api.h: plugins and menus use them.
#pragma once

#include "runtime/include/plugin_api.h"

#include <string>

namespace PSXTovelV4 {
// Whoever turns vsync off for a plugin says so: it should stand in the plugin's manifest.
void mod_runtime_note_vsync_forced_off();
// The player's choice for whichever features have this plugin, at once and, after psx_mod_save_selection, from then on. False: no
// such feature is on.
bool mod_runtime_choose_option(const std::string& plugin, const char* option, const char* value);
} // namespace PSXTovelV4
