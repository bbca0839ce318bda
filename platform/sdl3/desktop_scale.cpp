// How much larger than usual an X11 desktop wants everything. SDL 2 doesn't tell.
#include "platform/sdl3/desktop_scale.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <cstdlib>
#include <dlfcn.h>

float desktop_scale(SDL_Window* window) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return 1;
    void* x11 = dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD); // SDL has loaded it
    const auto get_default = x11 ? reinterpret_cast<decltype(&XGetDefault)>(dlsym(x11, "XGetDefault")) : nullptr;
    const char* dpi = get_default ? get_default(info.info.x11.display, "Xft", "dpi") : nullptr;
    const float scale = dpi ? strtof(dpi, nullptr) / 96 : 0;
    if (x11) dlclose(x11); // SDL keeps it
    return scale > 0 ? scale : 1;
}
