// What the pages need from whoever shows them, frame by frame.
#pragma once

#include "launcher/pages/pages.h"

#include <SDL3/SDL_events.h>

// Letters and colours, made anew when the display's scale changes.
void apply_scale(const LauncherPlatform& shell, const LauncherTheme& theme);

void load_pictures(const LauncherModel& model);
void free_pictures();

// --- Captures (model/input.h): while one runs, keys and buttons belong to it ---
bool capture_event(LauncherModel* model, const SDL_Event& event); // false: it is for the pages after all
// Every frame: buttons that tell themselves by their state, and the end of a wait for a gamepad. `now` in seconds.
void capture_held_buttons(LauncherModel* model, double now);
void capture_unbind(LauncherModel* model); // what it waits for
