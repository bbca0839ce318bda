// First-run setup: build tools, BIOS and disc; and whatever the host works on for long.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

// The button that makes the chosen BIOS part of the program, while it isn't.
void draw_bios_build(LauncherModel* model, const LauncherTheme& theme);

void draw_setup_wizard_modal(LauncherModel* model, const LauncherTheme& theme); // every frame
