#define SDL3_LAYER
#include "SDL3/SDL_properties.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>

sdl3_PropertiesID sdl3_GetWindowProperties(SDL_Window* window) { return SDL_GetWindowID(window); }

void* sdl3_GetPointerProperty(sdl3_PropertiesID properties, const char* name, void* default_value) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (SDL_strcmp(name, SDL_PROP_WINDOW_X11_DISPLAY_POINTER) != 0) return default_value;
    if (!SDL_GetWindowWMInfo(SDL_GetWindowFromID(properties), &info)) return default_value;
    return info.subsystem == SDL_SYSWM_X11 ? info.info.x11.display : default_value;
}
