// Simulates a player's input, for tests and debuggers. The events take the same path as real ones.
#pragma once

// Presses or releases a key, by SDL's name for it. Returns false if there is no such key.
bool psx_debug_push_host_key(const char* name, bool down);
// Presses or releases a button of the first player's gamepad, by SDL's name for it. Returns false if there is no such button.
bool psx_debug_push_host_button(const char* name, bool down);
// Turns the mouse wheel at that position, or clicks there if `wheel` is 0.
bool psx_debug_push_host_mouse(float x, float y, int wheel);
