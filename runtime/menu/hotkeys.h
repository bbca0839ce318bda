// The host's keys and gamepad chords while a game runs: fullscreen, volume, readouts, rewind, savestates, fast-forward.
#pragma once

#include "common/types.h"

#include <SDL3/SDL_events.h>

// --- Settings: start-up writes them ---
// Chords of the leading gamepad. 1 to 99: Back and a button, counted from 1. 100 to 111: Back and a stick direction. From 1000
// on: 1000 plus a mask of buttons. 0: none.
enum HotkeyShortcut {
    SHORTCUT_REWIND,
    SHORTCUT_SAVE_STATE_MENU,
    SHORTCUT_FAST_FORWARD, // while held
    SHORTCUT_FAST_FORWARD_TOGGLE,
    SHORTCUTS
};
int usable_hotkey_code(int code, int otherwise); // returns `otherwise` for an invalid code
struct HotkeySettings {
    int pads[SHORTCUTS] = {1272, 2040, 1528, 0}; // with Back: right stick, right and left shoulder
    double fast_forward_speed = 4;               // times normal speed; PSX_FAST_FORWARD_SPEED overrides it
    bool fast_forward_toggles = false;           // each press turns it on or off; otherwise it is on while held
};
void hotkeys_configure(const HotkeySettings& settings);
extern int g_hotkey_pads[SHORTCUTS]; // the same settings as variables
extern double g_fast_forward_preference;
extern bool g_fast_forward_toggle_mode;
extern u32 g_direct_shortcut_allowed; // shortcuts, as bits, that mods allow without Back

// --- From the host's events ---
// Whether a key belongs to the first player's pad, and not to a default hotkey. Pads' keys go by position and hotkeys by
// letter, so on some keyboards one key is both. Hotkeys that the player chose take precedence over the pad's.
bool hotkey_belongs_to_pad(int action, u32 keycode, int scancode, u32 modifiers);
bool hotkey_fullscreen(const SDL_KeyboardEvent& key);                         // comes before all menus; true: it was that key
void hotkey_key_down(const SDL_KeyboardEvent& key, bool guest_waits = false); // `guest_waits`: only volume keys work
// Whether the key opens or closes the in-game menu. The default keys always do, in case the player's own hotkey doesn't work,
// unless the game's pad or another hotkey uses them.
bool is_menu_key(const SDL_KeyboardEvent& key, bool menu_is_open);
void hotkeys_poll(); // once per frame: gamepad chords, and fast-forward
bool hotkey_shortcut_down(int shortcut);
// Buttons of the leading gamepad, as bits, that are reserved for shortcuts: the game doesn't see them.
u32 hotkey_claimed_buttons();
bool menu_chord_is_held(); // of the leading gamepad: Back and the left stick

// --- Fast-forward ---
// The speed for this frame: 0 for normal, -1 for as fast as possible.
double fast_forward_speed();
double manual_fast_forward_multiplier(); // the speed once it is on
void fast_forward_toggle_flip();
extern bool g_unlimited_speed; // set by debuggers: as fast as possible
