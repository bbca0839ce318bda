// Handles the keys and buttons of the menu for savestate slots. Its picture is drawn by runtime/state/slot_menu.h.
#pragma once

#include "common/types.h"

#include <SDL3/SDL_events.h>

// Opens the menu. `key` has opened it, and is ignored until it is released.
void slots_open(u32 key, bool by_gamepad);
void slots_close();
bool slots_are_open();
// Returns whether the gamepad's shortcut for the menu was pressed since the last call.
bool slots_shortcut_is_new();

// While the menu is open, the host passes events to slots_event(), and calls slots_work() regularly. It also pauses the guest,
// except in a match.
void slots_event(const SDL_Event& event);
void slots_work();

int savestate_menu_selected(); // counted from 0
void savestate_menu_move(int delta);
void savestate_menu_submit(bool save);
