// A thread that checks on the game ten times a second. It keeps psx_freeze_heartbeat.json up to date, so that a run that hangs
// leaves its last state behind, and writes psx_freeze_dump_*.json once the game has hung for two seconds.
#pragma once

#include <string>

// Call once, on the emulation thread. `backend` goes into the files.
void freeze_heartbeat_start(const char* backend);
// Paused initially. Pause while the game can't hang: before it begins, while the player has paused it, and after its end.
void freeze_heartbeat_set_paused(bool paused);
// Writes a dump because the program is about to end; only the first call does. `in_handler`: in a signal handler, where nothing
// may allocate, so recorders are left out.
void freeze_heartbeat_fatal_dump(bool in_handler);

// Returns the contents of recorders, as further members of a dump. Called on the watching thread. Null if there are none.
extern std::string (*g_freeze_dump_rings)();
