// The request to end the run, and what follows it.
#pragma once

#include <string>

// Can be called anywhere on the emulation thread: the guest stops at the end of the frame, and its run loop returns. `origin`
// goes into crash reports and has to stay valid.
enum AfterSession { AFTER_SESSION_EXIT, AFTER_SESSION_LAUNCHER, AFTER_SESSION_RESTART }; // the last two restart the program
void session_quit(const char* origin, AfterSession next = AFTER_SESSION_EXIT);
bool session_quit_requested();
AfterSession session_next();
void session_quit_reset(); // when a session starts

extern std::string g_restart_disc; // to restart with: the player may have chosen another one than the command line
