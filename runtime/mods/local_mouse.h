// Lets a mod use the host's mouse. A click into the picture captures it, and Escape releases it. Meanwhile the mod gets its
// motion, and may move the first pad's right stick.
#pragma once

#include "runtime/include/plugin_api.h"

#include <SDL3/SDL_events.h>

// --- The host ---
void psx_local_mouse_begin(SDL_Window* window, bool live);   // once a frame; `live`: nothing else uses the input
bool psx_local_mouse_event(const SDL_Event& event);          // true: consumed, to capture or release the mouse
void psx_local_mouse_pad(int type, u16 buttons, u8 axis[4]); // the first pad, before the game sees it
void psx_local_mouse_reset();                                // releases the mouse
void psx_local_mouse_clear();                                // also forgets the plugin
