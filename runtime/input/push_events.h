// Simulates a player's input, for programs: the events take the same path as real ones.
#pragma once

bool psx_debug_push_host_key(const char* name, bool down);    // SDL's names; false: no such key
bool psx_debug_push_host_button(const char* name, bool down); // of the first player's gamepad
bool psx_debug_push_host_mouse(float x, float y, int wheel);  // turns the wheel there; 0: clicks
