// Our own in-game menu: settings pages over the game.
#pragma once

#include "runtime/window/menu_host.h"

#include <atomic>

extern std::atomic<bool> g_pause_in_menu; // the player's setting
const PsxMenuProvider* tovel_ui_psx_menu_provider();
// A command of launcher/runtime_ui.h; UI_MENU opens or closes the menu.
void tovel_ui_psx_menu_input(u32 command);
void tovel_ui_psx_menu_show_status(const char* text); // in the bottom line, if the menu is open
// The menu's picture for a window of that size, 0xAARRGGBB, through which the game can be seen. False: the menu is closed.
bool tovel_ui_psx_menu_image(int window_w, int window_h, const u32** pixels, int* width, int* height);
