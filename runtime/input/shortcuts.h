// The host's shortcuts on the leading gamepad, and the buttons that they keep from the game. What the shortcuts do is
// in runtime/menu/hotkeys.h.
#pragma once

#include "common/types.h"
#include "config/names.h"

struct SDL_Gamepad;

// The button combination of each shortcut on the leading gamepad:
// - 0: none
// - 1 to 99: Back and a button, counted from 1
// - 100 to 111: Back and a stick direction
// - from 1000 on: 1000 plus a mask of buttons
extern int g_hotkey_pads[SHORTCUTS];
int usable_hotkey_code(int code, int otherwise); // returns `otherwise` for an invalid code

bool hotkey_shortcut_down(int shortcut);
// Returns the button that opens the game menu while Back (Select) is held. This is the left stick, or Start if the gamepad has
// no sticks.
u32 menu_chord_button(SDL_Gamepad* pad);
bool menu_chord_is_held(); // returns whether both are pressed on the leading gamepad

// Returns the leading gamepad's buttons that are reserved for shortcuts, as bits. The game doesn't see them.
u32 hotkey_claimed_buttons();
void hotkeys_claim_buttons(); // call once per frame

// Returns whether a key belongs to the first player's pad rather than to a default hotkey. The pad's keys are bound by
// position and the hotkeys by letter, so the same key may be both on some keyboards. Hotkeys that the player chose take
// precedence over the pad's keys.
bool hotkey_belongs_to_pad(int action, u32 keycode, int scancode, u32 modifiers);
