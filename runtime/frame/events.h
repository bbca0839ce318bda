// Handles what the desktop and the devices report between two frames.
#pragma once

#include <SDL3/SDL_events.h>

// Handles all pending events, including those for menus and hotkeys. Returns false if the run has to end.
bool drain_host_events();
void take_host_event(const SDL_Event& event); // handles an event that was polled already
// Handles events that matter in every event loop, even in pauses, such as a closed window, or gamepads that come and go.
// Returns true if the event needs no further handling.
bool take_device_event(const SDL_Event& event);
