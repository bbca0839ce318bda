// What the desktop and the devices report between two frames.
#pragma once

#include <SDL3/SDL_events.h>

// Takes everything that waits: menus and hotkeys get theirs. False: the player wants the run to end.
bool drain_host_events();
void take_host_event(const SDL_Event& event); // one that was polled already
// What counts whoever waits for events: the window was closed, a gamepad came or went. True: this one is for nobody else.
bool take_device_event(const SDL_Event& event);
