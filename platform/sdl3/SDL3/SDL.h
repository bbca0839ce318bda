/* The SDL3 names that this program uses, for systems that only have SDL 2. Written from SDL3's documented behavior.
 *
 * Everything is declared under names of our own (sdl3_*), which macros give their SDL3 names, because SDL 2 has some of
 * them with other meanings. The layer's own files define SDL3_LAYER before the include: they see our names beside
 * SDL 2's. */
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
