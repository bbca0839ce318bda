#include "platform/desktop_windows.h"

#include "common/log.h"

#include <SDL3/SDL.h>
#include <X11/Xlib.h>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <unistd.h>

static std::atomic<bool> s_server_is_lost; // once set, SDL's functions may block forever

static int request_exit(Display*) {
    if (!s_server_is_lost.exchange(true)) kill(getpid(), SIGTERM);
    return 0;
}

// Called by Xlib after the connection is lost. Xlib has locked the display for this thread, and expects the program to end
// here. Since it doesn't, the display is unlocked: other threads that draw would wait forever.
static decltype(&XUnlockDisplay) s_unlock;
static void go_on(Display* display, void*) { s_unlock(display); }

static void outlive_server(SDL_Window* window) {
    void* display = SDL_GetPointerProperty(SDL_GetWindowProperties(window), SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr);
    void* x11 = display ? dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD) : nullptr; // SDL has loaded it
    if (!x11) return;
    const auto on_error = reinterpret_cast<decltype(&XSetIOErrorHandler)>(dlsym(x11, "XSetIOErrorHandler"));
    // This function is missing in versions of libX11 from before 2020.
    const auto then = reinterpret_cast<decltype(&XSetIOErrorExitHandler)>(dlsym(x11, "XSetIOErrorExitHandler"));
    s_unlock = reinterpret_cast<decltype(&XUnlockDisplay)>(dlsym(x11, "XUnlockDisplay"));
    if (on_error && then && s_unlock) {
        on_error(request_exit);
        then(static_cast<Display*>(display), go_on, nullptr);
    }
    dlclose(x11); // SDL keeps the library loaded
}

// Handles X errors, for which Xlib would end the program. SDL 2 probes OpenGL without an error handler, even for a window that
// doesn't need it, and a broken driver may cause an error then.
static int take_error(Display*, XErrorEvent* error) {
    static std::atomic<bool> s_is_told;
    if (!s_is_told.exchange(true)) log_warn("the X server refused request %d.%d", error->request_code, error->minor_code);
    return 0;
}

static void outlive_errors() {
    void* x11 = dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD);
    if (!x11) return;
    if (const auto on_error = reinterpret_cast<decltype(&XSetErrorHandler)>(dlsym(x11, "XSetErrorHandler")))
        on_error(take_error);
    dlclose(x11);
}

bool has_screen() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && strcmp(driver, "offscreen") && strcmp(driver, "dummy");
}

SDL_Window* create_window(const char* title, int width, int height, u64 flags) {
    outlive_errors();
    // The click that brings a window to the front also presses the button under the pointer.
    SDL_SetHint("SDL_MOUSE_FOCUS_CLICKTHROUGH", "1");
    SDL_Window* window = SDL_CreateWindow(title, width, height, flags);
    if (window) outlive_server(window);
    return window;
}

void hide_window(SDL_Window* window) {
    if (!s_server_is_lost) SDL_HideWindow(window);
}

void destroy_window(SDL_Window* window) {
    if (s_server_is_lost) exit(EXIT_FAILURE);
    SDL_DestroyWindow(window);
}
