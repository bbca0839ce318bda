// Internal declarations of window.cpp, for its tests.
#pragma once

#include "launcher/shell/shell.h"

struct LauncherWindowSize {
    int width, height;
    bool operator==(const LauncherWindowSize&) const = default;
};
// Returns the wanted size, scaled down if it doesn't fit the display's usable area.
LauncherWindowSize fit_launcher_window(LauncherWindowSize wished, LauncherWindowSize area);
