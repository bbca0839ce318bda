// The functions with which the front end runs the pages.
#pragma once

#include "launcher/pages/pages.h"

#include <SDL3/SDL_events.h>

// Sets up fonts and colors. Call it again when the display's scale changes.
void apply_scale(const LauncherPlatform& shell, const LauncherTheme& theme);

void load_pictures(const LauncherModel& model);
void free_pictures();

// --- Captures (model/input.h): while one runs, it gets all keys and buttons ---
bool capture_event(LauncherModel* model, const SDL_Event& event); // returns false if the event is for the pages
// Handles gamepad buttons by their state, and the time limit of a capture. Call it every frame. `now` is in seconds.
void capture_held_buttons(LauncherModel* model, double now);
void capture_unbind(LauncherModel* model); // clears the binding that is being captured
