// Lets a mod use the host's mouse. A click into the picture captures the mouse, and Escape releases it. While the mouse is
// captured, the mod receives its motion and may move the first pad's right stick.
#pragma once

#include "runtime/include/plugin_api.h"

#include <SDL3/SDL_events.h>

// --- The host ---
// Call once per frame. `live` is false while something else uses the input.
void psx_local_mouse_begin(SDL_Window* window, bool live);
// Returns true if the event was consumed. This applies to the press that has captured or released the mouse, its repeats, and
// the release of the same key or button.
bool psx_local_mouse_event(const SDL_Event& event);
// Changes the state of the first pad before the game sees it.
void psx_local_mouse_pad(int type, u16 buttons, u8 axis[4]);
void psx_local_mouse_reset(); // releases the mouse
void psx_local_mouse_clear(); // releases the mouse and removes the plugin's policy
