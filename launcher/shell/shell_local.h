// Between the shell's own files.
#pragma once

#include "launcher/shell/shell.h"

struct LauncherWindowSize {
    int width, height;
    bool operator==(const LauncherWindowSize&) const = default;
};
// The wished size, or the same shape smaller where the display's usable area is too small for it.
LauncherWindowSize fit_launcher_window(LauncherWindowSize wished, LauncherWindowSize area);
