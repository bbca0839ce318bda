#ifndef SDL3_MESSAGEBOX_H
#define SDL3_MESSAGEBOX_H

#include "SDL3/SDL_video.h"

SDL3_BEGIN
bool sdl3_ShowSimpleMessageBox(Uint32 flags, const char* title, const char* message, SDL_Window* window);
SDL3_END

#ifndef SDL3_LAYER /* the layer's own files use SDL 2's constants, which have the same values */
#define SDL_MESSAGEBOX_ERROR 0x10u
#define SDL_MESSAGEBOX_WARNING 0x20u
#define SDL_MESSAGEBOX_INFORMATION 0x40u

#define SDL_ShowSimpleMessageBox sdl3_ShowSimpleMessageBox
#endif

#endif
