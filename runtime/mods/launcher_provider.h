// The mods as the launcher and the in-game menu show and change them (launcher/mod_provider.h). Edits count from the next
// commit on, which the launcher asks for when the player wants to play.
#pragma once

struct TovelLauncherCModProvider;

namespace PSXTovelV4 {
const TovelLauncherCModProvider* mod_runtime_launcher_provider(); // stays valid
void mod_runtime_set_hide_hidden_features(bool hide);
} // namespace PSXTovelV4
