// Passes the window's events, time and sizes to Dear ImGui.
#pragma once

#include "launcher/shell/shell.h"

#include <SDL3/SDL_events.h>

void imgui_input_init();                        // requires a current ImGui context
void imgui_input_event(const SDL_Event& event); // positions are in logical units
void imgui_input_new_frame(const LauncherPlatform& shell);
void imgui_input_gamepads_wait(); // ignores gamepads until all held buttons are released
// Returns whether A is held on a gamepad. If an item is activated in the same frame, the gamepad has activated it.
bool imgui_input_gamepad_activates();
// Returns whether a button or direction is held on any gamepad. Held buttons repeat, so the pages may change without an event.
bool imgui_input_gamepad_holds();
bool imgui_input_cancels(); // returns whether Escape or B was pressed just now
bool imgui_input_clears();  // returns whether Delete or X was pressed just now
