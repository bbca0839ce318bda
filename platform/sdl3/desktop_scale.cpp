// Finds the scale that an X11 desktop asks for, which SDL 2 doesn't report.
#define SDL3_LAYER
#include "platform/sdl3/desktop_scale.h"

#include "SDL3/SDL_properties.h"

#include <X11/Xlib.h>
#include <cstdlib>
#include <dlfcn.h>

float desktop_scale(SDL_Window* window) {
    void* display = sdl3_GetPointerProperty(sdl3_GetWindowProperties(window), SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr);
    void* x11 = display ? dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD) : nullptr; // SDL has loaded it
    const auto get_default = x11 ? reinterpret_cast<decltype(&XGetDefault)>(dlsym(x11, "XGetDefault")) : nullptr;
    const char* dpi = get_default ? get_default(static_cast<Display*>(display), "Xft", "dpi") : nullptr;
    const float scale = dpi ? strtof(dpi, nullptr) / 96 : 0;
    if (x11) dlclose(x11); // SDL keeps the library loaded
    return scale > 0 ? scale : 1;
}
