// Dear ImGui for the in-game menu, with its own context and with fonts that scale with the window. Draws with
// g_host_overlay_renderer if that is set, else with OpenGL. One thread at a time.
#pragma once

#include "common/types.h"

#include <string>

struct MenuMouse {
    float x, y;   // 0 to 1 over the window; negative: not there
    bool held;    // left button
    bool clicked; // since the last frame, even if it isn't held anymore
    float wheel;  // since the last frame, up is positive
};

// Begins a frame; false: it can't draw. `desktop_scale`: the desktop's scale for text. `fonts`: where better fonts may be.
bool menu_canvas_begin(int width, int height, float desktop_scale, const MenuMouse& mouse, const std::string& fonts);
void menu_canvas_end(); // and draws it

void menu_canvas_release(); // with the same renderer or OpenGL context as before
