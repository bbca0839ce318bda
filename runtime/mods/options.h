// Options of mods in a running game: plugins read them, and those that can take a change while they run are offered it.
// On the emulation thread.
#pragma once

#include "common/types.h"

// --- For plugins. 0, and an empty text: there is no value, or it doesn't fit ---
int psx_mod_option_value(const char* package, const char* feature, const char* option, char* out, u32 size);
int psx_mod_current_option_value(const char* option, char* out, int size); // of its own feature

// Told of each change; nonzero accepts it. One for each plugin, the last one counts.
using ModOptionChangedFn = int (*)(const char* option, const char* value);
int psx_mod_register_option_changed_plugin(const char* plugin, ModOptionChangedFn callback);

// --- For menus ---
int psx_mod_option_live_capable(const char* package, const char* feature);
int psx_mod_option_live_host_only(const char* package, const char* feature); // other players don't notice
// Lasts until the next commit; the player's selection stays as it is. 1: accepted; -1: not while playing over the net.
int psx_mod_set_option_live(const char* package, const char* feature, const char* option, const char* value);
int psx_mod_save_selection();

namespace PSXTovelV4 {
// Whoever turns vsync off for a plugin says so: it should stand in the plugin's manifest.
void mod_runtime_note_vsync_forced_off();
} // namespace PSXTovelV4
