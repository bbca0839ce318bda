/* Properties of SDL's objects, by name. Only a window's X11 display is supported here. */
#ifndef SDL3_PROPERTIES_H
#define SDL3_PROPERTIES_H

#include "SDL3/SDL_video.h"

#define SDL_PROP_WINDOW_X11_DISPLAY_POINTER "SDL.window.x11.display"

typedef Uint32 sdl3_PropertiesID;

SDL3_BEGIN
sdl3_PropertiesID sdl3_GetWindowProperties(SDL_Window* window);
void* sdl3_GetPointerProperty(sdl3_PropertiesID properties, const char* name, void* default_value);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_PropertiesID sdl3_PropertiesID
#define SDL_GetWindowProperties sdl3_GetWindowProperties
#define SDL_GetPointerProperty sdl3_GetPointerProperty
#endif

#endif
