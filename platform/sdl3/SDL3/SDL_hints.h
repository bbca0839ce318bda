/* Settings of SDL itself, by name. Names that only one SDL version knows do nothing with the other. */
#ifndef SDL3_HINTS_H
#define SDL3_HINTS_H

#include "SDL3/SDL_stdinc.h"

typedef int sdl3_HintPriority;

SDL3_BEGIN
bool sdl3_SetHint(const char* name, const char* value);
bool sdl3_SetHintWithPriority(const char* name, const char* value, sdl3_HintPriority priority);
bool sdl3_ResetHint(const char* name);
SDL3_END

#ifndef SDL3_LAYER /* the layer's own files use SDL 2's constants, which have the same values */
#define SDL_HINT_DEFAULT 0
#define SDL_HINT_NORMAL 1
#define SDL_HINT_OVERRIDE 2

#define SDL_HINT_AUDIO_DRIVER "SDL_AUDIODRIVER" /* SDL 3 has another name for it */

#define SDL_HintPriority sdl3_HintPriority
#define SDL_SetHint sdl3_SetHint
#define SDL_SetHintWithPriority sdl3_SetHintWithPriority
#define SDL_ResetHint sdl3_ResetHint
#endif

#endif
