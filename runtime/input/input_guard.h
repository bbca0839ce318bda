// Keeps controls that were pressed for a menu from the game. After a menu closes, the game sees its pads at rest until all
// controls are released, but only for a moment.
#pragma once

void input_guard_open();       // call when a menu has closed or a state was loaded
bool input_guard_is_holding(); // returns whether the game has to see its pads at rest
