// What is held when a menu closes was meant for the menu: the game sees its controls at rest until they were let go, but
// for no longer than a moment.
#pragma once

void input_guard_open();       // a menu closed, or a state was loaded
bool input_guard_is_holding(); // the guard's own answer, for input.cpp
