// Rewinding: while a game runs, a state is kept every few frames. The player opens a browser over the paused game, goes back
// and forth between these states, and continues from any of them.
#pragma once

#include "common/types.h"

// --- Start-up ---
extern bool g_rewind_enabled;
void psx_rewind_set_enabled(bool on);
void psx_rewind_set_depth(int states);    // 50 to 200; 50 unless set
void psx_rewind_set_interval(int frames); // between two states: 1 to 30; 15 unless set
// What the states belong to: the BIOS, by the sum of its words, and the program, by its entry address.
void psx_rewind_configure(u32 bios_checksum, u32 entry_pc);
void psx_rewind_shutdown();

// --- Once per guest frame ---
void psx_rewind_note_frame();
void psx_rewind_present_tick(u64 ms); // moves the browser in and out

// --- The browser ---
// While it is open, the host pauses the guest and passes on what the player holds down.
bool psx_rewind_is_open();
void psx_rewind_toggle();
void psx_rewind_nav_held(bool left, bool right, bool accept, bool cancel, u64 ms);

// A title may disable rewinding for a while.
void psx_rewind_set_title_blocked(bool blocked);
bool psx_rewind_title_blocked();
int psx_rewind_discard_history(); // after a change of discs, for example; returns how many states there were

// --- What the player sees ---
float psx_rewind_slide(); // 0 out of sight, 1 fully there
bool psx_rewind_needs_present();
void psx_rewind_set_width(int width); // of the picture; at least 640
// Returns the browser's picture, 0xAARRGGBB. If there is nothing to show: false, null and zeros.
bool psx_rewind_overlay_image(const u32** pixels, int* width, int* height);

// --- For reports ---
inline bool psx_rewind_enabled() { return g_rewind_enabled; }
int psx_rewind_snap_count();
size_t psx_rewind_memory(); // bytes taken by the states
