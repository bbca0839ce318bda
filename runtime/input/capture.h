// What the player's devices say at this moment, as a pad in one of the console's ports would have it.
#pragma once

#include "runtime/include/plugin_api.h"

struct PsxNetPad;

// False: nothing is plugged in. `suppress` leaves the pad at rest, of its type.
bool capture_pad_slot_view(int port, PsxNetPad* pad, bool suppress);
PsxNetPad captured_pad_with_sticks(int port); // the same moment once more, as if a digital pad had sticks

bool netplay_sdl_start_held(int port); // Start on the device itself, before any binding of gamepad buttons

// --- Mods ---
// PLAYER_ANALOG or PLAYER_DIGITAL: as the player has it, unless a mod decides for what is pressed now.
int controller_policy_resolve_mode(int port, const PsxNetPad& pad, bool stick_is_used);
