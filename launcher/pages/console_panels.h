// Panels that only other consoles' launchers show.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

bool avail_tpak(const LauncherModel* model);
void panel_tpak_draw(LauncherModel* model, const LauncherTheme* theme);
bool avail_solar(const LauncherModel* model);
void panel_solar_draw(LauncherModel* model, const LauncherTheme* theme);

// Draws the password and the battery save. Draws nothing for games without them.
void draw_save_row(LauncherModel* model, const LauncherTheme& theme);
