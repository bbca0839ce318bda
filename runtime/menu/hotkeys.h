// The host's keys and gamepad chords while a game runs: fullscreen, volume, readouts, rewind, savestates, fast-forward.
#pragma once

#include "common/types.h"
#include "runtime/input/shortcuts.h"

#include <SDL3/SDL_events.h>

// --- Settings: start-up writes them ---
struct HotkeySettings {
    int pads[SHORTCUTS] = {1272, 2040, 1528, 0}; // with Back: right stick, right and left shoulder
    double fast_forward_speed = 4;               // times normal speed; PSX_FAST_FORWARD_SPEED overrides it
    bool fast_forward_toggles = false;           // each press turns it on or off; otherwise it is on while held
};
void hotkeys_configure(const HotkeySettings& settings);
extern double g_fast_forward_preference; // the same settings as variables
extern bool g_fast_forward_toggle_mode;

// --- From the host's events ---
bool hotkey_fullscreen(const SDL_KeyboardEvent& key);                         // comes before all menus; true: it was that key
void hotkey_key_down(const SDL_KeyboardEvent& key, bool guest_waits = false); // `guest_waits`: only volume keys work
// Whether the key opens or closes the in-game menu. The default keys always do, in case the player's own hotkey doesn't work,
// unless the game's pad or another hotkey uses them.
bool is_menu_key(const SDL_KeyboardEvent& key, bool menu_is_open);
void hotkeys_poll();               // once per frame: gamepad chords, and fast-forward
int host_volume_adjust(int delta); // changes the volume and shows it; returns the new one
bool& fps_readout_wanted();        // switched by a hotkey; PSX_FPS_TELEMETRY=1 turns it on from the start

// --- Fast-forward ---
double manual_fast_forward_multiplier(); // the speed once it is on
void fast_forward_toggle_flip();
extern bool g_unlimited_speed; // set by debuggers: as fast as possible
