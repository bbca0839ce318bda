#define SDL3_LAYER
#include "SDL3/SDL_messagebox.h"

#include <SDL2/SDL.h>

bool sdl3_ShowSimpleMessageBox(Uint32 flags, const char* title, const char* message, SDL_Window* window) {
    return SDL_ShowSimpleMessageBox(flags, title, message, window) == 0;
}
