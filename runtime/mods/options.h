// Options of mods in a running game. The functions are in plugin_api.h: plugins and menus use them.
#pragma once

#include "runtime/include/plugin_api.h"

#include <string>

namespace PSXTovelV4 {
// Call when vsync is turned off for a plugin: the plugin's manifest should declare that.
void mod_runtime_note_vsync_forced_off();
// Sets an option for all features that have this plugin: at once and, after psx_mod_save_selection, for later runs. False: no
// such feature is on.
bool mod_runtime_choose_option(const std::string& plugin, const char* option, const char* value);
} // namespace PSXTovelV4
