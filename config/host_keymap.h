// The program's own hotkeys while a game runs. They can be changed in the section [KeyMap] of config.ini, for example with
// "Rewind = F8, Ctrl+R". An action that isn't listed there has its default keys. "None" means that an action has no key.
#pragma once

#include "common/types.h"
#include <string>

enum HostAction {
    HOST_FULLSCREEN,
    HOST_TURBO, // fast forward while held
    HOST_VOLUME_UP,
    HOST_VOLUME_DOWN,
    HOST_DISPLAY_PERF, // shows frames per second
    HOST_REWIND,
    HOST_SAVE_STATE_MENU,
    HOST_SCANLINES,
    HOST_TURBO_TOGGLE,
    HOST_CAPTURE_MARK,
    HOST_OPEN_MENU,
    HOST_ACTIONS
};

// Reads the hotkeys from config.ini. Call this again after the file has changed.
void host_keymap_load(const std::string& path);

// Returns true if this key triggers the action. The modifiers must be exactly those of the binding. Keycodes,
// scancodes and modifiers are SDL's.
bool host_keymap_match_event(int action, u32 keycode, int scancode, u32 modifiers);
// Like host_keymap_match_event, but checks the action's default keys.
bool host_keymap_match_default(int action, u32 keycode, int scancode, u32 modifiers);
// Returns true if the key opens the game menu. The default keys always do, unless another hotkey uses them.
bool host_keymap_opens_menu(u32 keycode, int scancode, u32 modifiers);
// Returns the scancode of the action's key that is held now, or 0.
int host_keymap_down(int action, const bool keys[512], u32 modifiers);

// Returns the action's first binding, such as "Ctrl+SPACE", with the key in capitals for the overlays' font.
std::string host_keymap_label(int action);
// Returns a key that opens the game menu, such as "Escape", or "" if there is none that the menus' font can show.
std::string host_keymap_menu_key();
// Returns a hint that tells the player how to close what the action has opened, such as "ESC / CTRL+L / CIRCLE: BACK".
std::string host_keymap_close_hint(int action);
