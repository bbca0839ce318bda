#define SDL3_LAYER
#include "SDL3/SDL_hints.h"

#include <SDL2/SDL.h>

bool sdl3_SetHint(const char* name, const char* value) { return SDL_SetHint(name, value); }
bool sdl3_SetHintWithPriority(const char* name, const char* value, sdl3_HintPriority priority) {
    return SDL_SetHintWithPriority(name, value, static_cast<SDL_HintPriority>(priority));
}
bool sdl3_ResetHint(const char* name) { return SDL_ResetHint(name); }
