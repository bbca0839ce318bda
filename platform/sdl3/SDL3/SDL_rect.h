#ifndef SDL3_RECT_H
#define SDL3_RECT_H

#include "SDL3/SDL_stdinc.h"

typedef struct sdl3_Rect {
    int x, y, w, h;
} sdl3_Rect;

typedef struct sdl3_FRect {
    float x, y, w, h;
} sdl3_FRect;

#ifndef SDL3_LAYER
#define SDL_Rect sdl3_Rect
#define SDL_FRect sdl3_FRect
#endif

#endif
