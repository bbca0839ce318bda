// What the desktop and the devices report between two frames.
#pragma once

#include <SDL3/SDL_events.h>

// Handles all pending events, including those for menus and hotkeys. False: the run is to end.
bool drain_host_events();
void take_host_event(const SDL_Event& event); // one that was polled already
// Handles what matters in every event loop, also in pauses: a closed window, gamepads that come and go. Returns true if the
// event needs no further handling.
bool take_device_event(const SDL_Event& event);
