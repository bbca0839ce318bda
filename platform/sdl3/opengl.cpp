// OpenGL contexts. Attributes have SDL 2's numbers.
#define SDL3_LAYER
#include "SDL3/SDL_video.h"

#include <SDL2/SDL.h>

bool sdl3_GetWindowSizeInPixels(SDL_Window* window, int* w, int* h) {
    if (!window) return false;
    SDL_GetWindowSizeInPixels(window, w, h);
    return true;
}

bool sdl3_GL_SetAttribute(int attribute, int value) {
    return SDL_GL_SetAttribute(static_cast<SDL_GLattr>(attribute), value) == 0;
}

sdl3_GLContext sdl3_GL_CreateContext(SDL_Window* window) { return static_cast<sdl3_GLContext>(SDL_GL_CreateContext(window)); }

bool sdl3_GL_DestroyContext(sdl3_GLContext context) {
    if (!context) return false;
    SDL_GL_DeleteContext(context);
    return true;
}

bool sdl3_GL_MakeCurrent(SDL_Window* window, sdl3_GLContext context) { return SDL_GL_MakeCurrent(window, context) == 0; }

sdl3_GLContext sdl3_GL_GetCurrentContext() { return static_cast<sdl3_GLContext>(SDL_GL_GetCurrentContext()); }

SDL_Window* sdl3_GL_GetCurrentWindow() { return SDL_GL_GetCurrentWindow(); }

sdl3_FunctionPointer sdl3_GL_GetProcAddress(const char* name) {
    return reinterpret_cast<sdl3_FunctionPointer>(SDL_GL_GetProcAddress(name));
}

bool sdl3_GL_SetSwapInterval(int interval) { return SDL_GL_SetSwapInterval(interval) == 0; }

bool sdl3_GL_GetSwapInterval(int* interval) {
    *interval = SDL_GL_GetSwapInterval();
    return true;
}

bool sdl3_GL_SwapWindow(SDL_Window* window) {
    if (!window) return false;
    SDL_GL_SwapWindow(window);
    return true;
}
