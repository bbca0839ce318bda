// Draws the slot menu. It has twelve slots, which show what was on the screen when they were saved. The menu's input is handled
// together with that of the host's other menus.
#pragma once

#include "common/types.h"

constexpr int SLOT_COLUMNS = 4;

void psx_savestate_menu_set_state(bool open, int slot);
void psx_savestate_menu_note_slots_changed();
void psx_savestate_menu_show_title(bool on); // turned off while a message takes the title's place

bool psx_savestate_menu_needs_present();
void psx_savestate_menu_set_width(int width); // width of the menu's picture, at least 640; its height is 480
// Returns the menu's picture as 0xAARRGGBB, to be stretched over the window. While the menu is closed, returns false and sets
// the arguments to null and 0.
bool psx_savestate_menu_overlay_image(const u32** pixels, int* width, int* height);
