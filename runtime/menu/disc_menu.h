// A small menu for changing discs, for titles with several discs. It is used if there is no other menu, and is drawn
// without OpenGL or ImGui.
#pragma once

#include "common/types.h"

void psx_runtime_menu_init(); // call once the discs are known
// Opens the menu. Returns false if there is no disc to choose, if there is another menu, or during netplay.
bool psx_runtime_menu_open();
void psx_runtime_menu_close();
bool psx_runtime_menu_is_open();
void psx_runtime_menu_input(u32 command, bool repeat); // takes a command of launcher/runtime_ui.h
void psx_runtime_menu_set_fallback_enabled(bool on);

int psx_runtime_menu_selected_disc();
bool psx_runtime_menu_select_disc(int disc);
int disc_to_offer(int mounted, int count);     // returns the disc after the mounted one, or the first
const char* disc_choice_note(bool is_mounted); // returns the status text for a chosen disc
// Inserts the selected disc. If this fails, the menu shows why, and the function returns false.
bool psx_runtime_menu_insert();

// Returns the menu's picture, with pixels as 0xAARRGGBB. Returns false if the menu is closed.
bool psx_runtime_menu_overlay_image(const u32** pixels, int* width, int* height);
