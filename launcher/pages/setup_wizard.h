// The wizard for the first run, with the build tools, the BIOS and the disc. It also shows the progress of other long jobs.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

// Draws the button that builds the chosen BIOS into the program. It is shown until that is done.
void draw_bios_build(LauncherModel* model, const LauncherTheme& theme);

void draw_setup_wizard_modal(LauncherModel* model, const LauncherTheme& theme); // call this every frame
