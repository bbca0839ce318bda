// The player's side of a run: sound, window, and the host's frame inside the guest's.
//
//     cpu = machine_init(...);
//     if (!session_start(options)) return 1;
//     psx_scheduler_run(cpu);
//     if (!session_quit_requested()) ... the guest has ended by itself (runtime/reports/quit.h)
//     session_end();
#pragma once

#include "runtime/input/input.h"
#include "runtime/window/window.h"

struct SessionOptions {
    WindowOptions window;
    int fullscreen = FULLSCREEN_OFF;
    bool headless = false;     // nothing is shown, heard or waited for
    bool draws_hidden = false; // headless, but OpenGL draws in a hidden window
    int audio_buffer_ms = 180;
    InputOptions input;
};
// Starts the session. Returns false on failure; the log then says why.
bool session_start(const SessionOptions& options);
// Starts SDL. session_start does this as well, so only call this if a window is needed earlier.
bool session_start_sdl();
// Call after saving memory cards and settings.
void session_end();
