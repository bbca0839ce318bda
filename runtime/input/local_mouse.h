// The host's mouse as a mod may use it: a click into the picture gives it to the game, Escape gives it back, and meanwhile
// the mod hears of its motion and may push the first pad's right stick.
#pragma once

#include "common/types.h"

#include <SDL3/SDL_events.h>

// The first field of each record is its size.
enum PSXModMouseEventKind : u32 { MOUSE_RESET, MOUSE_TAKEN, MOUSE_MOTION, MOUSE_HOLD, MOUSE_HOLD_END };
struct PSXModMouseEvent {
    u32 struct_size = sizeof(PSXModMouseEvent);
    u32 kind; // after a reset nothing is held any more
    u64 time; // in nanoseconds, of the monotonic clock
    double dx = 0, dy = 0;
};
struct PSXModMouseSample {
    u32 struct_size = sizeof(PSXModMouseSample);
    u32 active = 0; // 1: the stick goes there
    u32 x = 0x80, y = 0x80;
};
enum PSXModMouseHold : u32 { MOUSE_NO_HOLD, MOUSE_HOLD_RIGHT_BUTTON, MOUSE_HOLD_ALT };
struct PSXModMousePolicy {
    u32 struct_size = sizeof(PSXModMousePolicy);
    u32 hold = MOUSE_NO_HOLD;
    int (*allow)(u32 buttons); // of the pad: whether the game can do with a mouse now
    void (*event)(const PSXModMouseEvent* event);
    void (*sample)(u64 time, PSXModMouseSample* sample);
};

// --- For plugins, while they are activated; 0: refused ---
int psx_mod_set_local_mouse_policy(const PSXModMousePolicy* policy); // one at a time
int psx_mod_set_local_mouse_persistent_capture(u32 on);              // with the next:
int psx_mod_set_local_mouse_capture_across_transitions(u32 on);      // it stays taken while the game pauses

// --- The host ---
bool psx_local_mouse_installed();
void psx_local_mouse_begin(SDL_Window* window, bool live);  // once a frame; `live`: nothing else wants the input
bool psx_local_mouse_event(const SDL_Event& event);        // true: it was for the mouse's new owner alone
void psx_local_mouse_pad(int type, u16 buttons, u8 axis[4]); // the first pad, before the game sees it
void psx_local_mouse_reset();                               // gives the mouse back
void psx_local_mouse_clear();                               // and forgets the plugin
