// Our own in-game menu, with pages of settings over the game.
#pragma once

#include "runtime/window/menu_host.h"

#include <atomic>

extern std::atomic<bool> g_pause_in_menu; // the player's setting
const PsxMenuProvider* tovel_ui_psx_menu_provider();
void tovel_ui_psx_menu_show_status(const char* text); // shows a text in the bottom line if the menu is open
// Returns the menu's picture for a window of this size, with pixels as 0xAARRGGBB. The game is visible through it. Returns
// false if the menu is closed.
bool tovel_ui_psx_menu_image(int window_w, int window_h, const u32** pixels, int* width, int* height);
