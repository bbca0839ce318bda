// The game's window: its size, icon and fullscreen state.
#pragma once

#include "common/types.h"

struct SDL_Window;
extern SDL_Window* g_sdl_window; // null while there is none, as in headless operation

struct WindowOptions {
    const char* title = "";
    int width = 0; // 0: what suits the display; the height follows from the picture's shape
    bool hidden = false;
};
bool window_open(const WindowOptions& options); // with its icon; says why not
int window_width();                             // to open it as large as the player has it; 0: the desktop maximised it
void window_hide();                             // the player is done with it, the guest isn't
void window_close();

enum FullscreenMode { FULLSCREEN_OFF, FULLSCREEN_DESKTOP, FULLSCREEN_EXCLUSIVE };
// What leaving fullscreen goes back to, and the mode now.
struct PsxWindowFullscreen {
    i32 x, y, width, height;
    bool maximized, resizable, bordered, cursor_visible;
    i32 mode;
};
extern PsxWindowFullscreen g_window_fullscreen;
int psx_window_fullscreen_set(SDL_Window* window, PsxWindowFullscreen* state, int mode); // 0, or -1: failed

void pointer_moved();      // it is seen while it moves
void hide_still_pointer(); // once per frame of the game: else it would lie on the picture

const char* psx_window_icon_path(); // "" when there is no icon
void psx_apply_window_icon(SDL_Window* window);

// The size that a window asked to be *width wide gets: at least 640 wide, in shape, within the display.
void clamp_window_aspect(int* width, int* height, int aspect_w, int aspect_h);
struct DisplayRoom {
    int width, height; // 0: not known
};
void fit_window(DisplayRoom room, int* width, int* height, int aspect_w, int aspect_h);

int psx_sdl_display_pixel_height(SDL_Window* window); // of its display; 0 when unknown
