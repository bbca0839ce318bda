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
bool session_start(const SessionOptions& options); // says why not
bool session_start_sdl();                          // for a window before the session's own
bool session_has_screen();                         // then: whether anybody could see it
int session_failed_renderer();                     // in whose place software draws; GR_SOFTWARE: none failed
void session_end();                                // cards and settings are saved before

// Ends the run from anywhere on the emulation thread: at the end of this frame the guest stops, and its run loop
// returns. `origin` goes into crash reports and stays valid.
enum AfterSession { AFTER_SESSION_EXIT, AFTER_SESSION_LAUNCHER, AFTER_SESSION_RESTART }; // the program anew
void session_quit(const char* origin, AfterSession next = AFTER_SESSION_EXIT);
bool session_quit_requested();
AfterSession session_next();
