// The host's shortcuts on the leading gamepad, and what they take from the game. What shortcuts and hotkeys do is in
// runtime/menu/hotkeys.h.
#pragma once

#include "common/types.h"
#include "config/names.h"

// Chords of the leading gamepad. 1 to 99: Back and a button, counted from 1. 100 to 111: Back and a stick direction. From 1000
// on: 1000 plus a mask of buttons. 0: none.
extern int g_hotkey_pads[SHORTCUTS];
int usable_hotkey_code(int code, int otherwise); // returns `otherwise` for an invalid code

bool hotkey_shortcut_down(int shortcut);
bool menu_chord_is_held(); // Back and the left stick

// Buttons of the leading gamepad, as bits, that are reserved for shortcuts: the game doesn't see them.
u32 hotkey_claimed_buttons();
void hotkeys_claim_buttons(); // once per frame

// Whether a key belongs to the first player's pad, and not to a default hotkey. Pads' keys go by position and hotkeys by
// letter, so on some keyboards one key is both. Hotkeys that the player chose take precedence over the pad's.
bool hotkey_belongs_to_pad(int action, u32 keycode, int scancode, u32 modifiers);
