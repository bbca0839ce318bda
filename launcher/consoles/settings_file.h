// The settings of SNES launchers. They are kept in config.ini, where the games read them. For other consoles, loading and
// saving do nothing.
#pragma once

#include "launcher/launcher.h"

bool launcher_settings_supported(const TovelLauncherCGameInfo* info);
void launcher_settings_load(TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info);
// Writes the settings that have changed since `before`.
void launcher_settings_save(const TovelLauncherCSettings* now, const TovelLauncherCSettings* before,
                            const TovelLauncherCGameInfo* info);
