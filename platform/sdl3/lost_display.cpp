#include "platform/sdl3/lost_display.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <atomic>
#include <csignal>
#include <dlfcn.h>
#include <unistd.h>

static std::atomic<bool> s_is_lost;
bool display_is_lost() { return s_is_lost; }

static int ask_for_the_end(Display*) {
    if (!s_is_lost.exchange(true)) kill(getpid(), SIGTERM);
    return 0;
}
static void go_on(Display*, void*) {}

void outlive_display(SDL_Window* window) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!window || !SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return;
    void* x11 = dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD); // SDL has loaded it
    if (!x11) return;
    const auto on_error = reinterpret_cast<decltype(&XSetIOErrorHandler)>(dlsym(x11, "XSetIOErrorHandler"));
    const auto then = reinterpret_cast<decltype(&XSetIOErrorExitHandler)>(dlsym(x11, "XSetIOErrorExitHandler")); // since 2020
    if (on_error && then) {
        on_error(ask_for_the_end);
        then(info.info.x11.display, go_on, nullptr);
    }
    dlclose(x11); // SDL keeps it
}
