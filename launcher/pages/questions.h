// Confirmation dialogs. Each of them is open while its flag in the model is set.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

void draw_questions(LauncherModel* model, const LauncherTheme& theme);
