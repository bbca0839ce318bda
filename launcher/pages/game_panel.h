// The dashboard's game card. It shows covers and the state of the disc, and lets the player choose another disc.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

void panel_game_draw(LauncherModel* model, const LauncherTheme* theme);
// Draws the result of checking the disc. The setup wizard uses it, too.
void draw_verdict_block(LauncherModel* model, const LauncherTheme& theme, float width);
void free_covers(); // call this before the window closes
