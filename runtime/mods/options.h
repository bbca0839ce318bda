// Options of mods in a running game. The functions are in plugin_api.h: plugins and menus use them.
#pragma once

#include "runtime/include/plugin_api.h"

namespace PSXTovelV4 {
// Whoever turns vsync off for a plugin says so: it should stand in the plugin's manifest.
void mod_runtime_note_vsync_forced_off();
} // namespace PSXTovelV4
