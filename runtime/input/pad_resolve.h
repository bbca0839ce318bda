// Determines what the game sees in one of the console's ports. The input comes from the player's device or from a mod's own
// controller, and a mod may change the result.
#pragma once

#include "common/types.h"

struct PsxNetPad;

// Writes the state of the port's pad. Returns false if nothing is plugged in. With `blank`, a menu is using the input, and the
// game sees its controls at rest.
bool pad_ext_resolve(int port, bool blank, PsxNetPad* pad);
// Overrides the first player's left and right trigger with values from 0 to 255. Null restores the gamepad's own triggers.
void hold_triggers(const u8* pressed);
