// Follows the Start button from the player's devices to the serial port, so that playing alone can be compared with playing
// online. Each switch is an environment variable that is read once. The value 1 turns it on.
#pragma once

#include "common/types.h"

extern "C" {
// --- PSX_START_BISECT: every sample on the way ---
int psx_start_bisect_enabled();
// Logs one sample. `sdl`, `cap`, `deb` and `sio` are 1 if Start is held on the devices, when the input is captured, after
// debouncing, and in the serial port. They are 0 if it isn't held, and -1 if that is unknown.
void psx_start_bisect_log(const char* path, u32 sim, int sdl, int cap, int deb, int sio, int latch, int tip_hold, int resim);

// Each of the first four switches turns off one thing that may lose or delay a press of Start during a session.
int psx_start_bisect_no_gc_update_in_admit(); // doesn't update the gamepads while the session waits
int psx_start_bisect_no_tiphold_capture();    // doesn't sample the input again while the session waits at its newest frame
int psx_start_bisect_no_catchup();            // waits for each frame's time, even if the other players are ahead
int psx_start_bisect_no_replay_produce();     // for session layers
int psx_start_bisect_spin_log();              // also logs samples that are taken while waiting

// --- PSX_START_CONSUMER: what the game gets to see ---
int psx_start_consumer_enabled();
// Returns a number for the next sample that is taken without a session, starting with 1, or 0 while this switch is off.
u32 psx_start_consumer_offline_frame();
void psx_start_consumer_note(u32 slot, u32 sim, u16 buttons);
}
