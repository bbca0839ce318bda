// Passes the window's events, time and sizes to Dear ImGui.
#pragma once

#include "launcher/shell/shell.h"

#include <SDL3/SDL_events.h>

void imgui_input_init();                        // requires a current context
void imgui_input_event(const SDL_Event& event); // positions in logical units
void imgui_input_new_frame(const LauncherPlatform& shell);
void imgui_input_gamepads_wait();     // ignores gamepads until all held buttons are released
bool imgui_input_gamepad_activates(); // a gamepad's A is held: it causes any activation in this frame
bool imgui_input_gamepad_holds();     // a button or direction is held on any gamepad, so it may repeat
bool imgui_input_cancels();           // Escape or B, pressed just now
bool imgui_input_clears();            // Delete or X
