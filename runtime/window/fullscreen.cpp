#include "platform/environment.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <cmath>
#include <cstdlib>
#include <string_view>

PsxWindowFullscreen g_window_fullscreen;

static SDL_Rect display_of(SDL_Window* window) {
    SDL_Rect bounds;
    return SDL_GetDisplayBounds(SDL_GetDisplayForWindow(window), &bounds) ? bounds : SDL_Rect{};
}

bool window_fills_display(SDL_Window* window) {
    const SDL_Rect display = display_of(window);
    int width, height;
    SDL_GetWindowSize(window, &width, &height);
    return width == display.w && height == display.h;
}

static void remember_window(SDL_Window* window, PsxWindowFullscreen& state) {
    const auto flags = SDL_GetWindowFlags(window);
    state.maximized = flags & SDL_WINDOW_MAXIMIZED;
    state.resizable = flags & SDL_WINDOW_RESIZABLE;
    state.bordered = !(flags & SDL_WINDOW_BORDERLESS);
    if (state.maximized) { // the window has to return to its normal size
        SDL_RestoreWindow(window);
        SDL_SyncWindow(window);
    }
    if (window_fills_display(window)) {
        // The window will return to its last known size, in the middle of the display.
        const SDL_Rect display = display_of(window);
        state.x = display.x + (display.w - state.width) / 2;
        state.y = display.y + (display.h - state.height) / 2;
    } else {
        SDL_GetWindowPosition(window, &state.x, &state.y);
        SDL_GetWindowSize(window, &state.width, &state.height);
    }
    state.cursor_visible = SDL_CursorVisible();
}

static void restore_window(SDL_Window* window, const PsxWindowFullscreen& state) {
    SDL_RestoreWindow(window);
    SDL_SyncWindow(window);
    SDL_SetWindowBordered(window, state.bordered);
    SDL_SyncWindow(window); // the position depends on the border and the size, so both must be up to date
    SDL_SetWindowResizable(window, state.resizable);
    SDL_SetWindowSize(window, state.width, state.height);
    SDL_SyncWindow(window);
    SDL_SetWindowPosition(window, state.x, state.y);
}

// Leaves SDL's fullscreen mode, and sets the display mode that SDL will use the next time.
static bool leave_fullscreen(SDL_Window* window, const SDL_DisplayMode* next) {
    return SDL_SetWindowFullscreen(window, false) && SDL_SetWindowFullscreenMode(window, next);
}

static bool cover_desktop(SDL_Window* window, SDL_DisplayID display) {
    SDL_Rect bounds;
    if (!display || !SDL_GetDisplayBounds(display, &bounds) || !leave_fullscreen(window, nullptr)) return false;
    SDL_RestoreWindow(window);
    SDL_SyncWindow(window);
    SDL_SetWindowBordered(window, false);
    SDL_SetWindowResizable(window, false);
    SDL_SetWindowPosition(window, bounds.x, bounds.y);
    SDL_SetWindowSize(window, bounds.w, bounds.h);
    SDL_SyncWindow(window);
    return true;
}

// Switches to SDL's fullscreen mode, so that the desktop hides its panels and resizes the window when the resolution changes.
// The window has to fill the display before that: without a window manager, nothing would enlarge it.
static bool take_display(SDL_Window* window, SDL_DisplayID display, const SDL_DisplayMode* mode) {
    if (!cover_desktop(window, display) || !leave_fullscreen(window, mode)) return false;
    SDL_SetWindowResizable(window, true); // otherwise, a window manager may refuse to enlarge the window
    return SDL_SetWindowFullscreen(window, true);
}

// --- Exclusive fullscreen ---

static double wanted_refresh_hz() {
    const double hz = env_real("PSX_EXCLUSIVE_REFRESH_HZ", 0);
    return hz >= 30 && hz <= 1000 ? hz : 0;
}

static bool choose_mode(SDL_DisplayID display, SDL_DisplayMode* chosen) {
    const SDL_DisplayMode* current = SDL_GetDesktopDisplayMode(display);
    if (!current) return false;
    const SDL_DisplayMode desktop = *current;
    if (!SDL_GetClosestFullscreenDisplayMode(display, desktop.w, desktop.h, desktop.refresh_rate, true, chosen)) return false;
    const double hz = wanted_refresh_hz();
    SDL_DisplayMode other;
    if (hz > 0 && SDL_GetClosestFullscreenDisplayMode(display, desktop.w, desktop.h, float(hz), true, &other) &&
        other.w == desktop.w && other.h == desktop.h && std::abs(other.refresh_rate - hz) <= 0.002 * hz)
        *chosen = other;
    return true;
}

static bool take_display_alone(SDL_Window* window, SDL_DisplayID display) {
    SDL_DisplayMode mode;
    return choose_mode(display, &mode) && take_display(window, display, &mode);
}

// Returns whether the desktop controls fullscreen. On Wayland, programs can't position windows or set display modes, so a
// window as large as the display would extend past its edge.
static bool desktop_decides() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && std::string_view(driver) == "wayland";
}

static bool go_windowed(SDL_Window* window, const PsxWindowFullscreen& state) {
    if (!leave_fullscreen(window, nullptr)) return false;
    restore_window(window, state);
    if (state.maximized) SDL_MaximizeWindow(window);
    return true;
}

int psx_window_fullscreen_set(SDL_Window* window, PsxWindowFullscreen* state, int mode) {
    if (!window || mode < FULLSCREEN_OFF || mode > FULLSCREEN_EXCLUSIVE) return -1;
    if (mode == state->mode) return 0;
    if (state->mode == FULLSCREEN_OFF) remember_window(window, *state);
    const SDL_DisplayID display = SDL_GetDisplayForWindow(window);
    const bool done = mode == FULLSCREEN_OFF       ? go_windowed(window, *state)
                      : desktop_decides()          ? SDL_SetWindowFullscreen(window, true)
                      : mode == FULLSCREEN_DESKTOP ? take_display(window, display, nullptr)
                                                   : take_display_alone(window, display);
    // After a failure, the window may be halfway into fullscreen, so it is restored.
    if (!done && (mode == FULLSCREEN_OFF || !go_windowed(window, *state))) return -1;
    state->mode = done ? mode : int(FULLSCREEN_OFF);
    if (state->mode == FULLSCREEN_OFF && state->cursor_visible)
        SDL_ShowCursor();
    else
        SDL_HideCursor();
    return done ? 0 : -1;
}
