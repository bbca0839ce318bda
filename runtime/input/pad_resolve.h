// Determines what the game sees in one of the console's ports, from the player's device and a mod's own controller. A mod may
// change the result.
#pragma once

#include "common/types.h"

struct PsxNetPad;

// False: nothing is plugged in. `blank`: a menu has the input, and the game sees its controls at rest.
bool pad_ext_resolve(int port, bool blank, PsxNetPad* pad);
// Replaces the first player's triggers, left and right, 0 to 255. Null: back to the gamepad's own.
void hold_triggers(const u8* pressed);
