// Controls that are still held when a menu closes were meant for the menu: the game sees its pads at rest until they are
// released, but only for a moment.
#pragma once

void input_guard_open();       // a menu closed, or a state was loaded
bool input_guard_is_holding(); // whether the game's pads are to be at rest
