// First-run setup: build tools, BIOS and disc. Also shows the progress of other long jobs.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

// The button that builds the chosen BIOS into the program, shown until that is done.
void draw_bios_build(LauncherModel* model, const LauncherTheme& theme);

void draw_setup_wizard_modal(LauncherModel* model, const LauncherTheme& theme); // every frame
