// Internal declarations that the files of the bindings share.
#pragma once

#include "launcher/bindings/pad_store.h"
#include "launcher/model/model.h"
#include "launcher/text.h"

inline bool is_player_number(int player) { return player >= 1 && player <= LAUNCHER_PLAYERS; }

TuiPadBindsStore& psx_pad_binds(); // the store for input.ini, which is next to keybinds.ini

void reload_player_display(LauncherModel* model, int player); // updates the labels of one player
