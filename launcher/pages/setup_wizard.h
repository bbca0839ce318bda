// First-run setup: build tools, BIOS and disc; and whatever the host works on for long.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

void draw_setup_wizard_modal(LauncherModel* model, const LauncherTheme& theme); // every frame
