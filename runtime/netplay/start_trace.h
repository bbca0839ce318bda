// Follows the Start button from the player's devices to the serial port, so that playing alone can be compared with playing
// online. Each switch is an environment variable that is set to 1, and is read once.
#pragma once

#include "common/types.h"

extern "C" {
// --- PSX_START_BISECT: every sample on the way ---
int psx_start_bisect_enabled();
// `sdl` to `sio`: whether Start is held (1) or not (0) on the devices, when captured, after debouncing, and in the serial port;
// -1: unknown.
void psx_start_bisect_log(const char* path, u32 sim, int sdl, int cap, int deb, int sio, int latch, int tip_hold, int resim);

// Each turns off one thing that a waiting session does with input.
int psx_start_bisect_no_gc_update_in_admit();
int psx_start_bisect_no_tiphold_capture();
int psx_start_bisect_no_catchup();
int psx_start_bisect_no_replay_produce(); // for session layers
int psx_start_bisect_spin_log();          // samples of the wait are logged, too

// --- PSX_START_CONSUMER: what the game gets to see ---
int psx_start_consumer_enabled();
u32 psx_start_consumer_offline_frame(); // numbers the samples without a session, from 1
void psx_start_consumer_note(u32 slot, u32 sim, u16 buttons);
}
