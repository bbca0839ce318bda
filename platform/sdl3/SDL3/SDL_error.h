#ifndef SDL3_ERROR_H
#define SDL3_ERROR_H

#include "SDL3/SDL_stdinc.h"

SDL3_BEGIN
const char* sdl3_GetError(void);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_GetError sdl3_GetError
#endif

#endif
