// Rewinding. While a game runs, a state of the machine is kept every few frames. The player can open a browser over the paused
// game, go back and forth between these states, and continue from any of them.
#pragma once

#include "common/types.h"

// --- Start-up ---
extern bool g_rewind_enabled;
void psx_rewind_set_enabled(bool on);
void psx_rewind_set_depth(int states);    // 50 to 200; 50 by default
void psx_rewind_set_interval(int frames); // number of frames between two states: 1 to 30; 15 by default
// Sets what the states belong to: the BIOS, given by the sum of its words, and the program, given by its entry address.
void psx_rewind_configure(u32 bios_checksum, u32 entry_pc);
void psx_rewind_shutdown();

// --- Once per guest frame ---
void psx_rewind_note_frame();
void psx_rewind_present_tick(u64 ms); // slides the browser in and out

// --- The browser ---
// While the browser is open, the host pauses the guest, and passes on which keys the player holds down.
bool psx_rewind_is_open();
void psx_rewind_toggle();
void psx_rewind_nav_held(bool left, bool right, bool accept, bool cancel, u64 ms);

// A title may disable rewinding for a while.
void psx_rewind_set_title_blocked(bool blocked);
bool psx_rewind_title_blocked();
// Drops all states, for example after a change of discs. Returns how many there were.
int psx_rewind_discard_history();

// --- What the player sees ---
float psx_rewind_slide(); // 0 if the browser is out of sight, 1 if it is fully visible
bool psx_rewind_needs_present();
void psx_rewind_set_width(int width); // width of the browser's picture, at least 640
// Returns the browser's picture as 0xAARRGGBB. If there is nothing to show, returns false and sets the arguments to null and 0.
bool psx_rewind_overlay_image(const u32** pixels, int* width, int* height);

// --- For reports ---
inline bool psx_rewind_enabled() { return g_rewind_enabled; }
int psx_rewind_snap_count();
size_t psx_rewind_memory(); // number of bytes that the states take up
