/* Keys by their place on the keyboard, and the mouse's buttons. */
#ifndef SDL3_KEYBOARD_H
#define SDL3_KEYBOARD_H

#include "SDL3/SDL_stdinc.h"

typedef enum sdl3_Scancode { /* as USB numbers keys; SDL 2 has the same */
                             SDL3_SCANCODE_UNKNOWN = 0,
                             SDL3_SCANCODE_COUNT = 512
} sdl3_Scancode;
typedef Uint32 sdl3_MouseButtonFlags;

SDL3_BEGIN
const bool*
sdl3_GetKeyboardState(int* count); /* held keys; stays valid, and is brought up to date with events */
sdl3_Scancode sdl3_GetScancodeFromName(const char* name); /* 0: no such key */
const char* sdl3_GetScancodeName(sdl3_Scancode scancode); /* never null */
sdl3_MouseButtonFlags sdl3_GetMouseState(float* x, float* y);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_SCANCODE_UNKNOWN SDL3_SCANCODE_UNKNOWN
#define SDL_SCANCODE_COUNT SDL3_SCANCODE_COUNT

#define SDL_Scancode sdl3_Scancode
#define SDL_MouseButtonFlags sdl3_MouseButtonFlags
#define SDL_GetKeyboardState sdl3_GetKeyboardState
#define SDL_GetScancodeFromName sdl3_GetScancodeFromName
#define SDL_GetScancodeName sdl3_GetScancodeName
#define SDL_GetMouseState sdl3_GetMouseState
#endif

#endif
