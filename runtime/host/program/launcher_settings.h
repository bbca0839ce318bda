// Converts the player's settings to the launcher's record and back. Settings that the launcher doesn't show are kept.
#pragma once

#include "config/game_config.h"
#include "config/user_settings.h"
#include "launcher/launcher.h"

using GameLanguages = std::vector<PSXTovelV4::RuntimeConfig::LanguageOption>;

// Fills in the launcher's record. `settings` must have a value for everything that the launcher shows, even if it is a default.
void launcher_settings_from(const PSXTovelV4::UserSettings& settings, const GameLanguages& languages,
                            TovelLauncherCSettings& out);
// Fills in only the settings that each game has for itself.
void launcher_settings_from_game(const PSXTovelV4::GameSettings& settings, const GameLanguages& languages,
                                 TovelLauncherCSettings& out);
// Copies the settings that the player has changed into `settings`. `shown` is the record as the launcher got it, and `edited`
// is the record that it returned. All other settings stay as they are, including whether they were chosen or are defaults.
void launcher_settings_into(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited,
                            const GameLanguages& languages, PSXTovelV4::UserSettings& settings);

namespace PSXTovelV4 {
// Returns SOURCE_NONE or one of the other sources.
int launcher_source_from_device(const std::string& device);
} // namespace PSXTovelV4
