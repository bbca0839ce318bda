// The host's mouse as a mod may use it: a click into the picture gives it to the game, Escape gives it back, and meanwhile
// the mod hears of its motion and may push the first pad's right stick.
#pragma once

#include "runtime/include/plugin_api.h"

#include <SDL3/SDL_events.h>

// --- The host ---
void psx_local_mouse_begin(SDL_Window* window, bool live);   // once a frame; `live`: nothing else wants the input
bool psx_local_mouse_event(const SDL_Event& event);          // true: it was for the mouse's new owner alone
void psx_local_mouse_pad(int type, u16 buttons, u8 axis[4]); // the first pad, before the game sees it
void psx_local_mouse_reset();                                // gives the mouse back
void psx_local_mouse_clear();                                // and forgets the plugin
