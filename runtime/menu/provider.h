// Our own in-game menu: the usual settings pages over the standing game.
#pragma once

#include "runtime/menu/menu_host.h"

#include <atomic>

extern std::atomic<bool> g_pause_in_menu; // the player's setting
const PsxMenuProvider* tovel_ui_psx_menu_provider();
// A command of launcher/runtime_ui.h; UI_MENU opens and closes it.
void tovel_ui_psx_menu_input(u32 command);
void tovel_ui_psx_menu_tell(const char* text); // in its bottom line, while it is open
// For a window of that size, 0xAARRGGBB: the game shows through. False: the menu is closed.
bool tovel_ui_psx_menu_image(int window_w, int window_h, const u32** pixels, int* width, int* height);
