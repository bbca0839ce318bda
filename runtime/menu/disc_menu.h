// A small menu for changing discs, if there is no other: for titles with several discs, drawn without OpenGL or ImGui.
#pragma once

#include "common/types.h"

void psx_runtime_menu_init(); // call once the discs are known
bool psx_runtime_menu_open(); // false: there is nothing to choose, or another menu is there
void psx_runtime_menu_close();
bool psx_runtime_menu_is_open();
void psx_runtime_menu_input(u32 command, bool repeat); // commands of launcher/runtime_ui.h
void psx_runtime_menu_set_fallback_enabled(bool on);

int psx_runtime_menu_selected_disc();
bool psx_runtime_menu_select_disc(int disc);
int disc_to_offer(int mounted, int count);     // the one after the mounted disc, or the first
const char* disc_choice_note(bool is_mounted); // the status text for a chosen disc
bool psx_runtime_menu_insert();                // the selected one; false: the menu says why not

// 0xAARRGGBB; false, null and zeros while it is closed.
bool psx_runtime_menu_overlay_image(const u32** pixels, int* width, int* height);
