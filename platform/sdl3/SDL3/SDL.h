/* Provides the SDL3 functions that this program uses for systems that only have SDL 2. Written from SDL3's documentation.
 *
 * Everything is declared with the prefix sdl3_, and macros give it the names that it has in SDL3, because SDL 2 uses some of
 * these with other meanings. The layer's own files define SDL3_LAYER before the include, so that they see both. */
#ifndef SDL3_SDL_H
#define SDL3_SDL_H

#include "SDL3/SDL_audio.h"
#include "SDL3/SDL_error.h"
#include "SDL3/SDL_events.h"
#include "SDL3/SDL_gamepad.h"
#include "SDL3/SDL_haptic.h"
#include "SDL3/SDL_hints.h"
#include "SDL3/SDL_init.h"
#include "SDL3/SDL_joystick.h"
#include "SDL3/SDL_keyboard.h"
#include "SDL3/SDL_messagebox.h"
#include "SDL3/SDL_properties.h"
#include "SDL3/SDL_render.h"
#include "SDL3/SDL_video.h"

#endif
