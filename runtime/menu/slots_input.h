// Choosing a savestate slot: the keys and buttons of the menu whose picture is runtime/state/slot_menu.h.
#pragma once

#include "common/types.h"

#include <SDL3/SDL_events.h>

void slots_open(u32 key, bool by_gamepad); // `key` opened it, and is ignored until it is released
void slots_close();
bool slots_are_open();

// While the menu is open, the host pauses the guest, passes events on, and calls slots_work() regularly.
void slots_event(const SDL_Event& event);
void slots_work();

int savestate_menu_selected(); // from 0
void savestate_menu_move(int delta);
void savestate_menu_submit(bool save);
