/* SDL 2 counts instances from 0, SDL3 from 1. */
#pragma once

#include "SDL3/SDL_joystick.h"

#include <SDL2/SDL.h>

inline sdl3_JoystickID instance_id(SDL_JoystickID sdl2_id) { return sdl3_JoystickID(sdl2_id + 1); }
int device_index(sdl3_JoystickID id); /* its current index in SDL 2's list; -1 if it is gone */
