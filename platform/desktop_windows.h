// Windows that may lose their X server, as when the player logs out. Xlib would end the program at once, even in the middle of
// saving. Here the program gets a SIGTERM instead, and runs on without a picture until it has shut down.
#pragma once

#include "common/types.h"

struct SDL_Window;

// Returns whether SDL has a real display. SDL's video must be initialized.
bool has_screen();
// Creates a window with the given SDL flags. Returns null on failure.
SDL_Window* create_window(const char* title, int width, int height, u64 flags);
void hide_window(SDL_Window* window);
void destroy_window(SDL_Window* window); // ends the program if the X server is gone
