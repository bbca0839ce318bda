#define SDL3_LAYER
#include "SDL3/SDL_error.h"
#include "SDL3/SDL_init.h"

#include <SDL2/SDL.h>

bool sdl3_Init(SDL_InitFlags flags) { return sdl3_InitSubSystem(flags); }
bool sdl3_InitSubSystem(SDL_InitFlags flags) { return SDL_InitSubSystem(flags) == 0; }
void sdl3_QuitSubSystem(SDL_InitFlags flags) { SDL_QuitSubSystem(flags); }
SDL_InitFlags sdl3_WasInit(SDL_InitFlags flags) { return SDL_WasInit(flags); }
void sdl3_Quit() { SDL_Quit(); }
const char* sdl3_GetError() { return SDL_GetError(); }

int sdl3_GetVersion() {
    SDL_version version;
    SDL_GetVersion(&version);
    return version.major * 1000000 + version.minor * 1000 + version.patch;
}
const char* sdl3_GetRevision() { return SDL_GetRevision(); }
