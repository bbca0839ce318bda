// Places the picture in a window of another shape: as large as possible, centered, with bars around it.
#pragma once

#include "runtime/gpu/display.h"

// x and y are the distance from the window's lower left corner.
struct WindowRect {
    int x, y, w, h;
};
WindowRect display_fit(int window_w, int window_h, int aspect_num, int aspect_den);

// Returns the place of a picture that covers only a part of the screen.
WindowRect display_fit_part(WindowRect screen, ScreenPart part);

inline bool leaves_bars(const WindowRect& r, int window_w, int window_h) {
    return r.x > 0 || r.y > 0 || r.w < window_w || r.h < window_h;
}

// Changes num:den to the nearest aspect that the renderer's widest surface can hold. `width` and `widest` are in the guest's
// pixels. Returns false if no change was needed.
bool narrow_aspect(int width, int widest, int* num, int* den);
