// The dashboard's panel for memory cards, with a box for each card. For other consoles, it shows whatever they save to.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

bool avail_save(const LauncherModel* model);
void panel_save_draw(LauncherModel* model, const LauncherTheme* theme);
