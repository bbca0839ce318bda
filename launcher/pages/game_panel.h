// The dashboard's game card: covers, the state of its disc, and choosing another one.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

void panel_game_draw(LauncherModel* model, const LauncherTheme* theme);
void draw_verdict_block(LauncherModel* model, const LauncherTheme& theme,
                        float width); // also in the setup wizard
void free_covers();                   // before the window closes
