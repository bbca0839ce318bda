// Reads the player's devices as the state of a pad in one of the console's ports.
#pragma once

#include "runtime/include/plugin_api.h"

struct PsxNetPad;

// False: nothing is plugged in. `suppress`: nothing is pressed, but the pad keeps its type.
bool capture_pad_slot_view(int port, PsxNetPad* pad, bool suppress);
PsxNetPad captured_pad_with_sticks(int port); // the last reading again, with sticks even for a digital pad

bool netplay_sdl_start_held(int port); // Start on the device itself, before any binding of gamepad buttons

// --- Mods ---
// Returns PLAYER_ANALOG or PLAYER_DIGITAL: the player's setting, unless a mod decides by what is pressed now.
int controller_policy_resolve_mode(int port, const PsxNetPad& pad, bool stick_is_used);
