// Dear ImGui gets the window's events, and its clock and sizes.
#pragma once

#include "launcher/shell/shell.h"

#include <SDL3/SDL_events.h>

void imgui_input_init();                        // with its context current
void imgui_input_event(const SDL_Event& event); // places in logical units
void imgui_input_new_frame(const LauncherPlatform& shell);
void imgui_input_gamepads_wait();     // what they hold isn't meant for the pages: until all of it is released
bool imgui_input_gamepad_activates(); // what is pressed in this frame, a gamepad presses
bool imgui_input_gamepad_holds();     // any button or direction, which may repeat
bool imgui_input_cancels();           // Escape or B, pressed just now
bool imgui_input_clears();            // Delete or X
