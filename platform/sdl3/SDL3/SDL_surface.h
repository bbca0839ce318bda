/* Pixels in memory. */
#ifndef SDL3_SURFACE_H
#define SDL3_SURFACE_H

#include "SDL3/SDL_stdinc.h"

typedef Uint32 sdl3_PixelFormat;

typedef enum sdl3_ScaleMode { SDL3_SCALEMODE_NEAREST, SDL3_SCALEMODE_LINEAR } sdl3_ScaleMode;

typedef struct sdl3_Surface {
    Uint32 flags;
    sdl3_PixelFormat format;
    int w, h;
    int pitch; /* bytes per row */
    void* pixels;
    int refcount;
    void* reserved;
} sdl3_Surface;

SDL3_BEGIN
sdl3_Surface* sdl3_CreateSurfaceFrom(int width, int height, sdl3_PixelFormat format, void* pixels, int pitch);
sdl3_Surface* sdl3_ConvertSurface(sdl3_Surface* surface, sdl3_PixelFormat format);
void sdl3_DestroySurface(sdl3_Surface* surface);
SDL3_END

#ifndef SDL3_LAYER /* the layer's own files use SDL 2's constants, which have the same values */
#define SDL_PIXELFORMAT_RGB24 0x17101803u
#define SDL_PIXELFORMAT_ARGB8888 0x16362004u
#define SDL_PIXELFORMAT_ABGR8888 0x16762004u

#define SDL_PixelFormat sdl3_PixelFormat
#define SDL_Surface sdl3_Surface
#define SDL_ScaleMode sdl3_ScaleMode
#define SDL_SCALEMODE_NEAREST SDL3_SCALEMODE_NEAREST
#define SDL_SCALEMODE_LINEAR SDL3_SCALEMODE_LINEAR

#define SDL_CreateSurfaceFrom sdl3_CreateSurfaceFrom
#define SDL_ConvertSurface sdl3_ConvertSurface
#define SDL_DestroySurface sdl3_DestroySurface
#endif

#endif
