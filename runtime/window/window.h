// The game's window: its size, icon and fullscreen state.
#pragma once

#include "common/types.h"

struct SDL_Window;
extern SDL_Window* g_sdl_window; // null while there is none, as in headless operation
extern bool g_headless;          // no window, no input, no waiting
extern int g_failed_renderer;    // the renderer that software had to replace; GR_SOFTWARE: none

struct WindowOptions {
    const char* title = "";
    int width = 0; // 0: chosen to suit the display; the height follows from the picture's shape
    bool hidden = false;
};
bool window_open(const WindowOptions& options); // with its icon; false: failed, see the log
int window_width();                             // to be saved for the next start; 0: the window is maximized
void window_hide();                             // while the guest finishes saving after the player has quit, for instance
void window_close();

enum FullscreenMode { FULLSCREEN_OFF, FULLSCREEN_DESKTOP, FULLSCREEN_EXCLUSIVE };
// The window's state to restore after fullscreen, and the current mode.
struct PsxWindowFullscreen {
    i32 x, y, width, height;
    bool maximized, resizable, bordered, cursor_visible;
    i32 mode;
};
extern PsxWindowFullscreen g_window_fullscreen;
int psx_window_fullscreen_set(SDL_Window* window, PsxWindowFullscreen* state, int mode); // 0, or -1: failed

void pointer_moved();      // shows the pointer again
void hide_still_pointer(); // once per frame of the game: hides it when it hasn't moved for a while

const char* psx_window_icon_path(); // "" when there is no icon
void psx_apply_window_icon(SDL_Window* window);

// Fits a window into the display: at least 640 wide, in the given aspect ratio. *width 0: chosen to suit the display.
void clamp_window_aspect(int* width, int* height, int aspect_w, int aspect_h);
struct DisplayRoom {
    int width, height; // 0: not known
};
void fit_window(DisplayRoom room, int* width, int* height, int aspect_w, int aspect_h);

int psx_sdl_display_pixel_height(SDL_Window* window); // of its display; 0 when unknown
