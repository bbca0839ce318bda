// A thread that checks ten times a second whether the game hangs. It keeps psx_freeze_heartbeat.json up to date, so that the
// file shows the last state of a run that hangs. Once the game has hung for two seconds, the thread also writes
// psx_freeze_dump_*.json.
#pragma once

#include <string>

// Starts the thread. Must be called once, on the emulation thread. `backend` is written to the files.
void freeze_heartbeat_start(const char* backend);
// Pauses the thread or lets it continue. It is paused initially. It must be paused while the game can't hang: before the game
// begins, while the player has paused it, and after its end.
void freeze_heartbeat_set_paused(bool paused);
// Writes a dump because the program is about to end. Only the first call has an effect. `in_handler` must be true in a signal
// handler. Nothing may allocate memory there, so the recorders are left out.
void freeze_heartbeat_fatal_dump(bool in_handler);

// Returns the recorders' contents, as further JSON members of the dump. Called on the watching thread. Null if there are no
// recorders.
extern std::string (*g_freeze_dump_rings)();
