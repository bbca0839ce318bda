// The host's hotkeys and gamepad shortcuts while a game runs: fullscreen, volume, readouts, rewind, savestates, fast-forward.
#pragma once

#include "common/types.h"
#include "runtime/input/shortcuts.h"

#include <SDL3/SDL_events.h>

// --- Settings: start-up writes them ---
struct HotkeySettings {
    // Button combinations of the gamepad shortcuts, as in g_hotkey_pads. The defaults are Back with the right stick, Back with
    // the right shoulder button, and Back with the left one. The last shortcut has none.
    int pads[SHORTCUTS] = {1272, 2040, 1528, 0};
    double fast_forward_speed = 4; // multiple of the normal speed; PSX_FAST_FORWARD_SPEED overrides it
    // If true, each press turns fast-forward on or off. If false, it is on while the key is held.
    bool fast_forward_toggles = false;
};
void hotkeys_configure(const HotkeySettings& settings);
extern double g_fast_forward_preference; // the settings above, as variables
extern bool g_fast_forward_toggle_mode;

// --- From the host's events ---
// Handles the fullscreen key, which works in all menus, too. Returns whether this was that key.
bool hotkey_fullscreen(const SDL_KeyboardEvent& key);
// Handles all other hotkeys. With `guest_waits`, only the volume keys work.
void hotkey_key_down(const SDL_KeyboardEvent& key, bool guest_waits = false);
// Returns whether the key opens or closes the in-game menu. The default keys always do, in case the player's own hotkey doesn't
// work. The only exceptions are keys that the game's pad or another hotkey uses.
bool is_menu_key(const SDL_KeyboardEvent& key, bool menu_is_open);
void hotkeys_poll();               // call once per frame: handles gamepad shortcuts and fast-forward
int host_volume_adjust(int delta); // changes the volume, shows it, and returns it
// Whether the frame rate is shown. A hotkey switches this, and PSX_FPS_TELEMETRY=1 turns it on from the start.
bool& fps_readout_wanted();

// --- Fast-forward ---
double manual_fast_forward_multiplier(); // the speed of fast-forward, or -1 for the highest possible
void fast_forward_toggle_flip();
extern bool g_unlimited_speed; // set by debuggers to run as fast as possible
