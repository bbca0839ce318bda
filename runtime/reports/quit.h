// Ends the run, and chooses what happens afterwards.
#pragma once

#include <string>

// session_quit() may be called anywhere on the emulation thread. The guest stops at the end of the frame, and its run loop
// returns. `origin` is written to crash reports, and has to stay valid.
enum AfterSession { AFTER_SESSION_EXIT, AFTER_SESSION_LAUNCHER, AFTER_SESSION_RESTART }; // the last two restart the program
void session_quit(const char* origin, AfterSession next = AFTER_SESSION_EXIT);
bool session_quit_requested();
AfterSession session_next();
void session_quit_reset(); // call when a session starts

// The disc to restart with. It may differ from the command line, because the player can choose another one.
extern std::string g_restart_disc;
