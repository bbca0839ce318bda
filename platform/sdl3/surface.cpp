// Implements surfaces with SDL3's struct. If a surface owns its pixels, they are in the same block of memory, after the struct.
#define SDL3_LAYER
#include "SDL3/SDL_surface.h"

#include <SDL2/SDL.h>
#include <cstdlib>

sdl3_Surface* sdl3_CreateSurfaceFrom(int width, int height, sdl3_PixelFormat format, void* pixels, int pitch) {
    auto* surface = static_cast<sdl3_Surface*>(calloc(1, sizeof(sdl3_Surface)));
    if (surface) *surface = {0, format, width, height, pitch, pixels, 1, nullptr};
    return surface;
}

sdl3_Surface* sdl3_ConvertSurface(sdl3_Surface* surface, sdl3_PixelFormat format) {
    if (!surface) return nullptr;
    const int pitch = surface->w * static_cast<int>(SDL_BYTESPERPIXEL(format));
    auto* copy = static_cast<sdl3_Surface*>(calloc(1, sizeof(sdl3_Surface) + size_t(pitch) * surface->h));
    if (!copy) return nullptr;
    *copy = {0, format, surface->w, surface->h, pitch, copy + 1, 1, nullptr};
    if (SDL_ConvertPixels(surface->w, surface->h, surface->format, surface->pixels, surface->pitch, format, copy->pixels,
                          pitch) == 0)
        return copy;
    free(copy);
    return nullptr;
}

void sdl3_DestroySurface(sdl3_Surface* surface) { free(surface); }
