// What the game is to see in one of the console's ports: the player's device, a mod's own controller beside it, and what a
// mod makes of both.
#pragma once

#include "common/types.h"

struct PsxNetPad;

// False: nothing is plugged in. `blank`: a menu has the input, and the game sees its controls at rest.
bool pad_ext_resolve(int port, bool blank, PsxNetPad* pad);
// How far the first player's triggers are pressed, left and right, 0 to 255, in place of a gamepad's. Null: the gamepad tells.
void hold_triggers(const u8* pressed);
