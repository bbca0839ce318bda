// Memory cards, one box each; for other consoles, whatever they save to.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

bool avail_save(const LauncherModel* model);
void panel_save_draw(LauncherModel* model, const LauncherTheme* theme);
