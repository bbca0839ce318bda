// Our own in-game menu: the usual settings pages over the standing game.
#pragma once

#include "runtime/menu/menu_host.h"

const PsxMenuProvider* tovel_ui_psx_menu_provider();
// A command of launcher/runtime_ui.h; UI_MENU opens and closes it.
void tovel_ui_psx_menu_input(u32 command);
bool tovel_ui_psx_menu_image(const u32** pixels, int* width, int* height); // false: it is closed
