// The player's settings in the launcher's record, and back. What the launcher doesn't show stays as it was.
#pragma once

#include "config/game_config.h"
#include "config/user_settings.h"
#include "launcher/launcher.h"

using GameLanguages = std::vector<PSXTovelV4::RuntimeConfig::LanguageOption>;

// `settings` say everything that the launcher shows, whether the player chose it or not.
void launcher_settings_from(const PSXTovelV4::UserSettings& settings, const GameLanguages& languages,
                            TovelLauncherCSettings& out);
void launcher_settings_from_game(const PSXTovelV4::GameSettings& settings, const GameLanguages& languages,
                                 TovelLauncherCSettings& out); // only what is set for each game
// Takes over what the player changed; `shown` is the record as the launcher got it. All else stays as it is, also whether
// it was chosen at all.
void launcher_settings_into(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited,
                            const GameLanguages& languages, PSXTovelV4::UserSettings& settings);

namespace PSXTovelV4 {
int launcher_source_from_device(const std::string& device); // SOURCE_NONE...
}
