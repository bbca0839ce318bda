// The program's own hotkeys while a game runs. config.ini changes them in its section [KeyMap], for example "Rewind = F8,
// Ctrl+R". Actions that it doesn't list have their default keys; "None" stands for no key.
#pragma once

#include "common/types.h"
#include <string>

enum HostAction {
    HOST_FULLSCREEN,
    HOST_TURBO, // fast while held
    HOST_VOLUME_UP,
    HOST_VOLUME_DOWN,
    HOST_DISPLAY_PERF, // frames per second
    HOST_REWIND,
    HOST_SAVE_STATE_MENU,
    HOST_SCANLINES,
    HOST_TURBO_TOGGLE,
    HOST_CAPTURE_MARK,
    HOST_OPEN_MENU,
    HOST_ACTIONS
};

void host_keymap_load(const std::string& path); // call again after a change

// Modifiers must be exactly those of the binding. Keycodes, scancodes and modifiers are SDL's.
bool host_keymap_match_event(int action, u32 keycode, int scancode, u32 modifiers);
// The same for the action's default keys.
bool host_keymap_match_default(int action, u32 keycode, int scancode, u32 modifiers);
// Whether the key opens the game menu. The default keys always do, unless another hotkey has them.
bool host_keymap_opens_menu(u32 keycode, int scancode, u32 modifiers);
int host_keymap_down(int action, const bool keys[512], u32 modifiers); // the scancode of the key that is held now, or 0

std::string host_keymap_label(int action); // "Ctrl+SPACE": the first binding, in capitals for the overlays' font
std::string host_keymap_menu_key();        // the key that opens the game menu, such as "Escape"; "": there is none
// How to close what the action has opened: "ESC / CTRL+L / CIRCLE: BACK".
std::string host_keymap_close_hint(int action);
