// Windows that may lose their X server, as when the player logs out. Xlib would end the program at once, even in the middle of
// saving. Here the program gets a SIGTERM instead, and runs on without a picture until it has shut down.
#pragma once

#include "common/types.h"

struct SDL_Window;

bool has_screen(); // whether SDL has a real display; call once SDL's video is initialized
SDL_Window* create_window(const char* title, int width, int height, u64 flags); // `flags` are SDL's; null: failed
void hide_window(SDL_Window* window);
void destroy_window(SDL_Window* window); // if the X server is gone, the program ends here
