// Starts a virtual display for tests that need a window, so that its size and fonts are the same everywhere.
#pragma once

#include "platform/environment.h"
#include "platform/process.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>

// Starts a virtual display and restarts the program on it, unless PSX_TEST_DISPLAY is set. Call this first in main().
inline void need_display(int, char** argv) {
    setenv("SDL_AUDIODRIVER", "dummy", 0);
    if (*env_text("PSX_TEST_DISPLAY")) return;
    setenv("PSX_TEST_DISPLAY", "1", 1);
    unsetenv("WAYLAND_DISPLAY");
    setenv("ASAN_OPTIONS", "detect_leaks=0", 0); // graphics drivers and the desktop's libraries never free some of their memory
    // The server ends with this process. xvfb-run isn't used, because it may wait forever on a busy machine.
    static Process server;
    ProcessStart start;
    // With more fonts, SDL 2 shows message boxes itself, and nobody would press OK.
    start.arguments = {"Xvfb",     "-displayfd", "1",   "-screen", "0",        "1280x960x24",
                       "-noreset", "-nolisten",  "tcp", "-fp",     "built-ins"};
    start.errors = ProcessOutput::discarded;
    if (server.start(start)) {
        std::string display = ":";
        for (char c; server.read(&c, 1) > 0 && c != '\n';)
            display += c; // up to the line's end: a closed pipe would end the server
        setenv("DISPLAY", display.c_str(), 1);
        execv("/proc/self/exe", argv);
    }
    perror("Xvfb");
    exit(EXIT_FAILURE);
}
