// What the game is to see in one of the console's ports: the player's device, a mod's own controller beside it, and what a
// mod makes of both.
#pragma once

struct PsxNetPad;

// False: nothing is plugged in. `blank`: a menu has the input, and the game sees its controls at rest.
bool pad_ext_resolve(int port, bool blank, PsxNetPad* pad);
