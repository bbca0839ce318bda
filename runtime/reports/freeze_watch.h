// A thread that looks at the game from outside, ten times a second. It keeps psx_freeze_heartbeat.json up to date, so that a run
// that hangs leaves its last state behind, and writes psx_freeze_dump_*.json once the game has hung for two seconds.
#pragma once

#include <string>

// On the emulation thread, once; the name goes into the files.
void freeze_heartbeat_start(const char* backend);
// Nothing hangs before the game begins, while the player holds it, and after its end. Paused at first.
void freeze_heartbeat_set_paused(bool paused);
// The program is about to end; the first call counts. `in_handler`: of a signal, where nothing may allocate, and recorders are
// left out.
void freeze_heartbeat_fatal_dump(bool in_handler);

// What recorders hold, as further members of a dump; called by the watching thread. Null: nobody records.
extern std::string (*g_freeze_dump_rings)();
