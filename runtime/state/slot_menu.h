// The picture of the slot menu: twelve slots with what was on the screen when they were saved. Its input is handled
// where the host's other menus are.
#pragma once

#include "common/types.h"

constexpr int SLOT_COLUMNS = 4;

void psx_savestate_menu_set_state(bool open, int slot);
void psx_savestate_menu_note_slots_changed();
void psx_savestate_menu_show_title(bool on); // off while a message is in its place

bool psx_savestate_menu_needs_present();
void psx_savestate_menu_set_width(int width); // of the picture, which is 480 high; at least 640
// Returns the menu's picture, 0xAARRGGBB, to be stretched over the window. While the menu is closed: false, null and zeros.
bool psx_savestate_menu_overlay_image(const u32** pixels, int* width, int* height);
