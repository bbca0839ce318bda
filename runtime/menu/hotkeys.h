// The host's keys and gamepad chords while a game runs: fullscreen, volume, readouts, rewind, savestates, fast-forward.
#pragma once

#include "common/types.h"

#include <SDL3/SDL_events.h>

// --- Settings: start-up writes them ---
// Chords of the leading gamepad. 1 to 99: a button (from 1), and 100 to 111 a stick direction, with Back. From 1000 on: a
// mask of buttons. 0: none.
enum HotkeyShortcut {
    SHORTCUT_REWIND,
    SHORTCUT_SAVE_STATE_MENU,
    SHORTCUT_FAST_FORWARD, // while held
    SHORTCUT_FAST_FORWARD_TOGGLE,
    SHORTCUTS
};
int usable_hotkey_code(int code, int otherwise); // `otherwise` for what is none of these
struct HotkeySettings {
    int pads[SHORTCUTS] = {1272, 2040, 1528, 0}; // with Back: right stick, right and left shoulder
    double fast_forward_speed = 4;               // so many times as fast; PSX_FAST_FORWARD_SPEED wins
    bool fast_forward_toggles = false;           // on and off instead of held
};
void hotkeys_configure(const HotkeySettings& settings);
extern int g_hotkey_pads[SHORTCUTS]; // they, member by member
extern double g_fast_forward_preference;
extern bool g_fast_forward_toggle_mode;
extern u32 g_direct_shortcut_allowed; // bits of shortcuts that mods let act without Back

// --- From the host's events ---
// Usual keys of the host yield to those of the first player's pad, which go by their place: on some keyboards one of these types
// an "f". What a player has chosen for the host stays that.
bool hotkey_is_pads(int action, u32 keycode, int scancode, u32 modifiers);
bool hotkey_fullscreen(const SDL_KeyboardEvent& key);                         // comes before all menus; true: it was that key
void hotkey_key_down(const SDL_KeyboardEvent& key, bool guest_waits = false); // then only sound reacts
// Whether this opens the game's menu, or closes it. Beside the player's own hotkey the usual keys always do, or a wrong one
// would leave no way there; but none that the game's pad or another hotkey has.
bool is_menu_key(const SDL_KeyboardEvent& key, bool menu_is_open);
void hotkeys_poll(); // once per frame: gamepad chords, and fast-forward
bool hotkey_shortcut_down(int shortcut);
// Buttons of the leading gamepad, as bits, that shortcuts have for themselves: the game doesn't get them.
u32 hotkey_claimed_buttons();
bool menu_chord_is_held(); // of the leading gamepad: Back and the left stick

// --- Fast-forward ---
// The speed wanted in this frame: 0 the usual one, -1 as fast as it goes.
double fast_forward_speed();
double manual_fast_forward_multiplier(); // the speed it would have
void fast_forward_toggle_flip();
extern bool g_unlimited_speed; // a debugger wants to get on
