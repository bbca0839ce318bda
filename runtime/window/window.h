// The game's window: its size, icon and fullscreen state.
#pragma once

#include "common/types.h"

struct SDL_Window;
extern SDL_Window* g_sdl_window; // null if there is no window, as usual in headless operation
extern bool g_headless;          // runs without a visible window, without input and without waiting
// The renderer that failed to start, so that software replaced it. GR_SOFTWARE if there was no failure.
extern int g_failed_renderer;

struct WindowOptions {
    const char* title = "";
    // If this is 0, the width is chosen to suit the display. The height follows from the picture's aspect ratio.
    int width = 0;
    bool hidden = false;
};
// Opens the window and sets its icon. Returns false and logs the reason on failure.
bool window_open(const WindowOptions& options);
// Returns the width to save for the next start, or 0 if the window is maximized, fills the display or doesn't exist.
int window_width();
// Hides the window while the program still runs, for instance because the guest is saving after the player has quit.
void window_hide();
void window_close();

enum FullscreenMode { FULLSCREEN_OFF, FULLSCREEN_DESKTOP, FULLSCREEN_EXCLUSIVE };
// The current fullscreen mode, and the state of the window to restore after fullscreen.
struct PsxWindowFullscreen {
    i32 x, y, width, height;
    bool maximized, resizable, bordered, cursor_visible;
    i32 mode;
};
extern PsxWindowFullscreen g_window_fullscreen;
// Returns whether the window is as large as its display, for instance because the desktop has put it into fullscreen.
bool window_fills_display(SDL_Window* window);
int psx_window_fullscreen_set(SDL_Window* window, PsxWindowFullscreen* state, int mode); // returns 0, or -1 on failure

void pointer_moved(); // shows the pointer again; in fullscreen, only while a menu is open
// Hides the pointer if it hasn't moved for a while, or if no menu is open in fullscreen. Called once per frame of the game, and
// more often while the game is paused.
void hide_still_pointer();

const char* psx_window_icon_path(); // "" if there is no icon
void psx_apply_window_icon(SDL_Window* window);

// Fits a window into the display, at least 640 pixels wide and in the given aspect ratio. If *width is 0, a width is chosen to
// suit the display.
void clamp_window_aspect(int* width, int* height, int aspect_w, int aspect_h);
struct DisplayRoom {
    int width, height; // 0 if unknown
};
void fit_window(DisplayRoom room, int* width, int* height, int aspect_w, int aspect_h);

// Returns the height of the window's display in pixels, or 0 if it is unknown.
int psx_sdl_display_pixel_height(SDL_Window* window);
