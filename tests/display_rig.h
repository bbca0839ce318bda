// Starts a virtual display for tests that need a window, so that its size and fonts are the same everywhere.
#pragma once

#include "platform/environment.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>
#include <vector>

// Restarts the program on the virtual display, unless PSX_TEST_DISPLAY is set. Call this first in main().
inline void need_display(int argc, char** argv) {
    setenv("SDL_AUDIODRIVER", "dummy", 0);
    if (*env_text("PSX_TEST_DISPLAY")) return;
    setenv("PSX_TEST_DISPLAY", "1", 1);
    unsetenv("WAYLAND_DISPLAY");
    setenv("ASAN_OPTIONS", "detect_leaks=0", 0); // graphics drivers and the desktop's libraries never free some of their memory
    // With more fonts, SDL 2 would show message boxes itself, and wait for someone to press OK.
    static char program[] = "xvfb-run", number[] = "-a", options[] = "-s",
                screen[] = "-screen 0 1280x960x24 -noreset -fp built-ins";
    std::vector<char*> command = {program, number, options, screen};
    command.insert(command.end(), argv, argv + argc + 1);
    execvp(command[0], command.data());
    perror(command[0]);
    exit(EXIT_FAILURE);
}
