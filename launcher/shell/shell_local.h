// Between the shell's own files.
#pragma once

#include "launcher/shell/shell.h"

struct WindowSize {
    int width, height;
    bool operator==(const WindowSize&) const = default;
};
// The wished size, or the same shape smaller where the display's usable area is too small for it.
WindowSize fit_launcher_window(WindowSize wished, WindowSize area);
