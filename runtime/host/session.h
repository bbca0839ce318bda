// The player's side of a run: sound, window, and the host's frame inside the guest's.
//
//     cpu = machine_init(...);
//     if (!session_start(options)) return 1;
//     psx_scheduler_run(cpu);
//     if (!session_quit_requested()) ... the guest has ended by itself
//     session_end();
#pragma once

#include "runtime/host/window.h"
#include "runtime/input/input.h"

struct SessionOptions {
    WindowOptions window;
    int fullscreen = FULLSCREEN_OFF;
    bool headless = false;     // nothing is shown, heard or waited for
    bool draws_hidden = false; // headless, but OpenGL draws, in a hidden window
    int audio_buffer_ms = 180;
    InputOptions input;
};
bool session_start(const SessionOptions& options); // false: failed, see the log
bool session_start_sdl();                          // call this earlier if a window is needed before the session starts
bool session_has_screen();                         // whether SDL has a real display; call after session_start_sdl
int session_failed_renderer();                     // the renderer that software had to replace; GR_SOFTWARE: none
void session_end();                                // call after saving memory cards and settings

// Ends the run. Can be called anywhere on the emulation thread: the guest stops at the end of the frame, and its run loop
// returns. `origin` goes into crash reports and has to stay valid.
enum AfterSession { AFTER_SESSION_EXIT, AFTER_SESSION_LAUNCHER, AFTER_SESSION_RESTART }; // the last two restart the program
void session_quit(const char* origin, AfterSession next = AFTER_SESSION_EXIT);
bool session_quit_requested();
AfterSession session_next();
