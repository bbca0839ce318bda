// Displays and windows. A display's number is SDL 2's index plus one.
#define SDL3_LAYER
#include "SDL3/SDL_video.h"
#include "platform/sdl3/desktop_scale.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <array>
#include <cstdlib>

// --- Displays ---

static int index_of(SDL_DisplayID display) { return static_cast<int>(display) - 1; }

SDL_DisplayID sdl3_GetPrimaryDisplay() { return SDL_GetNumVideoDisplays() > 0 ? 1 : 0; }

SDL_DisplayID sdl3_GetDisplayForWindow(SDL_Window* window) {
    return static_cast<SDL_DisplayID>(SDL_GetWindowDisplayIndex(window) + 1);
}

using BoundsQuery = int (*)(int, SDL_Rect*);

static bool get_bounds(BoundsQuery query, SDL_DisplayID display, sdl3_Rect* rect) {
    SDL_Rect bounds;
    if (query(index_of(display), &bounds) != 0) return false;
    *rect = {bounds.x, bounds.y, bounds.w, bounds.h};
    return true;
}

bool sdl3_GetDisplayBounds(SDL_DisplayID display, sdl3_Rect* rect) { return get_bounds(SDL_GetDisplayBounds, display, rect); }
bool sdl3_GetDisplayUsableBounds(SDL_DisplayID display, sdl3_Rect* rect) {
    return get_bounds(SDL_GetDisplayUsableBounds, display, rect);
}

static sdl3_DisplayMode translate(SDL_DisplayID display, const SDL_DisplayMode& mode) {
    return {display, mode.format, mode.w, mode.h, 1, float(mode.refresh_rate), mode.refresh_rate, 1, nullptr};
}

static SDL_DisplayMode translate(const sdl3_DisplayMode& mode) {
    return {mode.format, mode.w, mode.h, static_cast<int>(mode.refresh_rate + 0.5f), nullptr};
}

const sdl3_DisplayMode* sdl3_GetCurrentDisplayMode(SDL_DisplayID display) {
    static sdl3_DisplayMode current;
    SDL_DisplayMode mode;
    if (SDL_GetCurrentDisplayMode(index_of(display), &mode) != 0) return nullptr;
    current = translate(display, mode);
    return &current;
}

const sdl3_DisplayMode* sdl3_GetDesktopDisplayMode(SDL_DisplayID display) {
    static sdl3_DisplayMode desktop;
    SDL_DisplayMode mode;
    if (SDL_GetDesktopDisplayMode(index_of(display), &mode) != 0) return nullptr;
    desktop = translate(display, mode);
    return &desktop;
}

sdl3_DisplayMode** sdl3_GetFullscreenDisplayModes(SDL_DisplayID display, int* count) {
    const int wanted = std::max(0, SDL_GetNumDisplayModes(index_of(display)));
    // One block of memory holds the list of pointers and the modes that they point to.
    const size_t list_bytes = (size_t(wanted) + 1) * sizeof(sdl3_DisplayMode*);
    auto** list = static_cast<sdl3_DisplayMode**>(calloc(1, list_bytes + wanted * sizeof(sdl3_DisplayMode)));
    if (!list) return nullptr;
    auto* modes = reinterpret_cast<sdl3_DisplayMode*>(list + wanted + 1);
    int found = 0;
    for (int i = 0; i < wanted; i++) {
        SDL_DisplayMode mode;
        if (SDL_GetDisplayMode(index_of(display), i, &mode) != 0) continue;
        modes[found] = translate(display, mode);
        list[found] = &modes[found];
        found++;
    }
    if (count) *count = found;
    return list;
}

bool sdl3_GetClosestFullscreenDisplayMode(SDL_DisplayID display, int w, int h, float refresh_rate, bool,
                                          sdl3_DisplayMode* closest) {
    sdl3_DisplayMode wanted = {};
    wanted.w = w;
    wanted.h = h;
    wanted.refresh_rate = refresh_rate;
    const SDL_DisplayMode asked = translate(wanted);
    SDL_DisplayMode answer;
    if (!SDL_GetClosestDisplayMode(index_of(display), &asked, &answer)) return false;
    *closest = translate(display, answer);
    return true;
}

void sdl3_free(void* memory) { free(memory); }

// --- Windows ---

SDL_Window* sdl3_GetKeyboardFocus(void) { return SDL_GetKeyboardFocus(); }
bool sdl3_SetWindowRelativeMouseMode(SDL_Window*, bool on) { return SDL_SetRelativeMouseMode(on ? SDL_TRUE : SDL_FALSE) == 0; }

SDL_Window* sdl3_CreateWindow(const char* title, int w, int h, Uint64 flags) {
    return SDL_CreateWindow(title, SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED, w, h, static_cast<Uint32>(flags));
}
const char* sdl3_GetCurrentVideoDriver() { return SDL_GetCurrentVideoDriver(); }
void sdl3_DestroyWindow(SDL_Window* window) { SDL_DestroyWindow(window); }
Uint64 sdl3_GetWindowFlags(SDL_Window* window) { return SDL_GetWindowFlags(window); }
const char* sdl3_GetWindowTitle(SDL_Window* window) { return SDL_GetWindowTitle(window); }

// SDL 2's setters return nothing. They only fail if there is no window.
#define SETTER(name, parameters, call)                                                                                         \
    bool name parameters {                                                                                                     \
        if (!window) return false;                                                                                             \
        call;                                                                                                                  \
        return true;                                                                                                           \
    }
SETTER(sdl3_HideWindow, (SDL_Window * window), SDL_HideWindow(window))
SETTER(sdl3_SetWindowTitle, (SDL_Window * window, const char* title), SDL_SetWindowTitle(window, title))
SETTER(sdl3_GetWindowPosition, (SDL_Window * window, int* x, int* y), SDL_GetWindowPosition(window, x, y))
SETTER(sdl3_SetWindowPosition, (SDL_Window * window, int x, int y), SDL_SetWindowPosition(window, x, y))
SETTER(sdl3_GetWindowSize, (SDL_Window * window, int* w, int* h), SDL_GetWindowSize(window, w, h))
SETTER(sdl3_SetWindowSize, (SDL_Window * window, int w, int h), SDL_SetWindowSize(window, w, h))
SETTER(sdl3_SetWindowResizable, (SDL_Window * window, bool on), SDL_SetWindowResizable(window, SDL_bool(on)))
SETTER(sdl3_MaximizeWindow, (SDL_Window * window), SDL_MaximizeWindow(window))
SETTER(sdl3_RestoreWindow, (SDL_Window * window), SDL_RestoreWindow(window))
#undef SETTER

// Waits for the window manager, which responds late, and often in several steps. It is done once nothing changes anymore.
bool sdl3_SyncWindow(SDL_Window* window) {
    if (!window) return false;
    enum { LOOKS = 10, MS_BETWEEN = 10, SETTLED = 3 };
    std::array<int, 9> before = {};
    for (int look = 0, same = 0; look < LOOKS && same < SETTLED; look++) {
        if (look) SDL_Delay(MS_BETWEEN);
        SDL_PumpEvents();
        std::array<int, 9> now = {int(SDL_GetWindowFlags(window))};
        SDL_GetWindowPosition(window, &now[1], &now[2]);
        SDL_GetWindowSize(window, &now[3], &now[4]);
        SDL_GetWindowBordersSize(window, &now[5], &now[6], &now[7], &now[8]);
        same = now == before ? same + 1 : 0;
        before = now;
    }
    return true;
}

// SDL 2 takes the border into account when it positions a window, so this waits until SDL knows that the border has changed.
bool sdl3_SetWindowBordered(SDL_Window* window, bool on) {
    if (!window) return false;
    SDL_SetWindowBordered(window, SDL_bool(on));
    return sdl3_SyncWindow(window);
}

bool sdl3_SetWindowIcon(SDL_Window* window, sdl3_Surface* icon) {
    if (!window || !icon) return false;
    const int bits = static_cast<int>(SDL_BITSPERPIXEL(icon->format));
    SDL_Surface* surface = SDL_CreateRGBSurfaceWithFormatFrom(icon->pixels, icon->w, icon->h, bits, icon->pitch, icon->format);
    if (!surface) return false;
    SDL_SetWindowIcon(window, surface);
    SDL_FreeSurface(surface);
    return true;
}

// sdl3_SetWindowFullscreenMode only stores its choice with the window, under this name; sdl3_SetWindowFullscreen applies it.
static const char EXCLUSIVE[] = "exclusive";

bool sdl3_SetWindowFullscreenMode(SDL_Window* window, const sdl3_DisplayMode* mode) {
    if (!window) return false;
    if (mode) {
        const SDL_DisplayMode wanted = translate(*mode);
        if (SDL_SetWindowDisplayMode(window, &wanted) != 0) return false;
    }
    SDL_SetWindowData(window, EXCLUSIVE, mode ? window : nullptr);
    return true;
}

bool sdl3_SetWindowFullscreen(SDL_Window* window, bool fullscreen) {
    const bool exclusive = window && SDL_GetWindowData(window, EXCLUSIVE);
    const Uint32 mode = exclusive ? SDL_WINDOW_FULLSCREEN : SDL_WINDOW_FULLSCREEN_DESKTOP;
    return SDL_SetWindowFullscreen(window, fullscreen ? mode : 0) == 0;
}

float sdl3_GetWindowDisplayScale(SDL_Window* window) {
    int width = 0, pixels = 0;
    if (!window) return 0;
    SDL_GetWindowSize(window, &width, nullptr);
    SDL_GetWindowSizeInPixels(window, &pixels, nullptr);
    return width > 0 ? float(pixels) / float(width) * desktop_scale(window) : 0;
}
bool sdl3_GetWindowBordersSize(SDL_Window* window, int* top, int* left, int* bottom, int* right) {
    return SDL_GetWindowBordersSize(window, top, left, bottom, right) == 0;
}

// SDL 2 has one text input and one clipboard for all windows.
bool sdl3_StartTextInput(SDL_Window*) {
    SDL_StartTextInput();
    return true;
}
bool sdl3_StopTextInput(SDL_Window*) {
    SDL_StopTextInput();
    return true;
}
bool sdl3_SetClipboardText(const char* text) { return SDL_SetClipboardText(text) == 0; }
bool sdl3_OpenURL(const char* url) { return SDL_OpenURL(url) == 0; }
char* sdl3_GetClipboardText() { return SDL_GetClipboardText(); }

void sdl3_WarpMouseInWindow(SDL_Window* window, float x, float y) { SDL_WarpMouseInWindow(window, int(x), int(y)); }

bool sdl3_ShowCursor() { return SDL_ShowCursor(SDL_ENABLE) >= 0; }
bool sdl3_HideCursor() { return SDL_ShowCursor(SDL_DISABLE) >= 0; }
bool sdl3_CursorVisible() { return SDL_ShowCursor(SDL_QUERY) == SDL_ENABLE; }
