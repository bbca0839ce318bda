// Options of mods while the game runs. Most functions are in plugin_api.h, because plugins and menus use them.
#pragma once

#include "runtime/include/plugin_api.h"

#include <string>

namespace PSXTovelV4 {
// Call when vsync is turned off for a plugin. Logs a message if the plugin's manifest doesn't declare that.
void mod_runtime_note_vsync_forced_off();
// Sets an option for all features that use this plugin. The new value takes effect at once. After psx_mod_save_selection, it
// also applies to later runs. Returns false if there is no such feature, or if it doesn't accept the value.
bool mod_runtime_choose_option(const std::string& plugin, const char* option, const char* value);
} // namespace PSXTovelV4
