// Reads the player's devices as the state of a pad in one of the console's ports.
#pragma once

#include "runtime/include/plugin_api.h"

struct PsxNetPad;

// Reads the player's devices into `pad`. Returns false if nothing is plugged into the port. With `suppress`, nothing is
// pressed, but the pad keeps its type.
bool capture_pad_slot_view(int port, PsxNetPad* pad, bool suppress);
// Returns the last reading again, with sticks even if the game sees a digital pad.
PsxNetPad captured_pad_with_sticks(int port);

// Returns whether Start is held on the player's device. On a gamepad, this is its own Start button, whatever that is bound to.
// On a keyboard, it is the key that is bound to Start.
bool netplay_sdl_start_held(int port);

// --- Mods ---
// Returns PLAYER_ANALOG or PLAYER_DIGITAL. This is the player's setting, unless a mod decides by what is pressed now.
int controller_policy_resolve_mode(int port, const PsxNetPad& pad, bool stick_is_used);
