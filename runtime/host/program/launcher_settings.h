// Converts the player's settings to the launcher's record and back. Settings that the launcher doesn't show are kept.
#pragma once

#include "config/game_config.h"
#include "config/user_settings.h"
#include "launcher/launcher.h"

using GameLanguages = std::vector<PSXTovelV4::RuntimeConfig::LanguageOption>;

// `settings` need a value for everything that the launcher shows, defaults included.
void launcher_settings_from(const PSXTovelV4::UserSettings& settings, const GameLanguages& languages,
                            TovelLauncherCSettings& out);
void launcher_settings_from_game(const PSXTovelV4::GameSettings& settings, const GameLanguages& languages,
                                 TovelLauncherCSettings& out); // only those that each game has for itself
// Copies what the player changed into `settings`; `shown` is the record as the launcher got it. Everything else stays as it is,
// including whether it was chosen or is a default.
void launcher_settings_into(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited,
                            const GameLanguages& languages, PSXTovelV4::UserSettings& settings);

namespace PSXTovelV4 {
int launcher_source_from_device(const std::string& device); // SOURCE_NONE...
}
