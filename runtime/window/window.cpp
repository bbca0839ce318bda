#include "runtime/window/window.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/desktop_windows.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/picture.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cmath>

SDL_Window* g_sdl_window;
bool g_headless;
int g_failed_renderer;

// --- Size ---

static constexpr int SMALLEST = 640;

void fit_window(DisplayRoom room, int* width, int* height, int aspect_w, int aspect_h) {
    constexpr int LINES = 240;
    // Heights are rounded down, as in the window's layout. Widths are rounded up, so that no line is lost.
    const auto height_for = [&](int w) { return aspect_h * w / aspect_w; };
    const auto width_for = [&](int h) { return (aspect_w * h + aspect_h - 1) / aspect_h; };
    int w = std::max(*width, SMALLEST);
    if (*width <= 0) {
        // The largest multiple of the picture's height that leaves a third of the display free.
        const int lines = std::max(2 * LINES, room.height / (LINES * 3 / 2) * LINES);
        w = std::max(SMALLEST, width_for(lines));
    }
    if (room.width > 0 && room.height > 0) {
        w = std::min(w, room.width);
        if (room.height < height_for(w)) w = width_for(room.height);
    }
    *width = w;
    *height = height_for(w);
}

void clamp_window_aspect(int* width, int* height, int aspect_w, int aspect_h) {
    SDL_Rect usable = {};
    const SDL_DisplayID display = SDL_GetPrimaryDisplay();
    if (!display || !SDL_GetDisplayUsableBounds(display, &usable)) usable = {};
    fit_window({usable.w, usable.h}, width, height, aspect_w, aspect_h);
}

int psx_sdl_display_pixel_height(SDL_Window* window) {
    SDL_DisplayID display = window ? SDL_GetDisplayForWindow(window) : 0;
    if (!display) display = SDL_GetPrimaryDisplay();
    const SDL_DisplayMode* mode = SDL_GetCurrentDisplayMode(display);
    if (!mode || mode->h <= 0) return 0;
    return int(std::lround(float(mode->h) * (mode->pixel_density > 0 ? mode->pixel_density : 1)));
}

// --- The pointer: fullscreen only shows it in the menu ---

static u64 s_pointer_moved_ms;

static bool pointer_has_use() { return !g_window_fullscreen.mode || psx_host_ui_capture_active(); }

void pointer_moved() {
    s_pointer_moved_ms = psx_host_mono_ms();
    if (pointer_has_use() && !SDL_CursorVisible()) SDL_ShowCursor();
}

void hide_still_pointer() {
    constexpr u64 STILL_MS = 2000;
    const bool is_still = psx_host_mono_ms() - s_pointer_moved_ms > STILL_MS;
    if ((is_still || !pointer_has_use()) && SDL_CursorVisible()) SDL_HideCursor();
}

// --- Opening and closing ---

// Aspect ratio of the picture when the window was opened. Later, the picture's shape may follow the window.
static struct { int width, height; } s_shape;

bool window_open(const WindowOptions& options) {
    int width = options.width, height;
    s_shape = {g_video_aspect_num, g_video_aspect_den};
    clamp_window_aspect(&width, &height, s_shape.width, s_shape.height);
    const auto flags = SDL_WINDOW_RESIZABLE | (options.hidden ? SDL_WINDOW_HIDDEN : 0) | present_window_flags();
    g_sdl_window = create_window(options.title, width, height, flags);
    if (!g_sdl_window) {
        log_plain_error("SDL_CreateWindow failed: %s", SDL_GetError());
        return false;
    }
    // The size to restore if the desktop enlarges the window before the player switches to fullscreen.
    g_window_fullscreen.width = width;
    g_window_fullscreen.height = height;
    psx_apply_window_icon(g_sdl_window);
    return true;
}

int window_width() {
    int width = g_window_fullscreen.width, height = g_window_fullscreen.height;
    if (g_window_fullscreen.mode == FULLSCREEN_OFF) {
        if (!g_sdl_window || SDL_GetWindowFlags(g_sdl_window) & SDL_WINDOW_MAXIMIZED || window_fills_display(g_sdl_window))
            return 0;
        SDL_GetWindowSize(g_sdl_window, &width, &height);
    }
    fit_window({width, height}, &width, &height, s_shape.width, s_shape.height);
    return std::max(width, SMALLEST);
}

void window_hide() {
    if (g_sdl_window) hide_window(g_sdl_window);
}

void window_close() {
    if (g_sdl_window) destroy_window(g_sdl_window);
    g_sdl_window = nullptr;
    g_window_fullscreen = {};
}
