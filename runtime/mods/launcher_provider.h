// Lets the launcher and the in-game menu show and change the mods (launcher/mod_provider.h). Changes take effect with the next
// commit, which the launcher requests when the player presses PLAY.
#pragma once

struct TovelLauncherCModProvider;

namespace PSXTovelV4 {
const TovelLauncherCModProvider* mod_runtime_launcher_provider(); // the pointer stays valid
void mod_runtime_set_hide_hidden_features(bool hide);
} // namespace PSXTovelV4
