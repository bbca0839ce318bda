// Draws the in-game menu with Dear ImGui. The menu has its own context, and fonts that scale with the window. It is drawn with
// g_host_overlay_renderer if that is set, otherwise with OpenGL. Only one thread may use these functions at a time.
#pragma once

#include "common/types.h"

#include <string>

struct MenuMouse {
    float x, y;   // position from 0 to 1 within the window; negative if the mouse isn't there
    bool held;    // the left button is down
    bool clicked; // the left button was pressed since the last frame, even if it is up again
    float wheel;  // movement since the last frame; positive is up
};

// Begins a frame. Returns false if nothing can be drawn. `desktop_scale` is the desktop's scale for text. `fonts` is a folder
// that may have better fonts.
bool menu_canvas_begin(int width, int height, float desktop_scale, const MenuMouse& mouse, const std::string& fonts);
void menu_canvas_end(); // ends the frame and draws it

void menu_canvas_release(); // call this with the same renderer or OpenGL context as before
