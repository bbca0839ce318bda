// Dear ImGui for the in-game menu: a context of its own, letters that grow with the window, and a way into the picture
// for whoever presents it (g_host_overlay_renderer tells). One thread at a time.
#pragma once

#include "common/types.h"

#include <string>

struct MenuMouse {
    float x, y;   // 0 to 1 over the window; negative: not there
    bool held;    // left button
    bool clicked; // since the last frame, even if it isn't held any more
    float wheel;  // since the last frame, up is positive
};

// Begins a frame; false: there is nothing to draw with. `desktop_scale` is how large the desktop wants letters, `fonts` a folder
// that may hold better ones.
bool menu_canvas_begin(int width, int height, float desktop_scale, const MenuMouse& mouse, const std::string& fonts);
void menu_canvas_end(); // and draws it

void menu_canvas_release(); // with the same thing to draw with as before
