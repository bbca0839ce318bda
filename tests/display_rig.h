// For tests that need a window on a display: without one they get themselves a virtual one.
#pragma once

#include "platform/environment.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>
#include <vector>

// First thing in main; the program starts anew where there was no display.
inline void need_display(int argc, char** argv) {
    setenv("SDL_AUDIODRIVER", "dummy", 0);
    if (*env_text("DISPLAY") || *env_text("WAYLAND_DISPLAY")) return;
    setenv("ASAN_OPTIONS", "detect_leaks=0", 0); // graphics drivers and the desktop's libraries keep memory for good
    static char program[] = "xvfb-run", number[] = "-a", options[] = "-s", screen[] = "-screen 0 1280x960x24 -noreset";
    std::vector<char*> command = {program, number, options, screen};
    command.insert(command.end(), argv, argv + argc + 1);
    execvp(command[0], command.data());
    perror(command[0]);
    exit(EXIT_FAILURE);
}
