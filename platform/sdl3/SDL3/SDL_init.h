#ifndef SDL3_INIT_H
#define SDL3_INIT_H

#include "SDL3/SDL_stdinc.h"

typedef Uint32 SDL_InitFlags;

SDL3_BEGIN
bool sdl3_Init(SDL_InitFlags flags);
bool sdl3_InitSubSystem(SDL_InitFlags flags);
void sdl3_QuitSubSystem(SDL_InitFlags flags);
SDL_InitFlags sdl3_WasInit(SDL_InitFlags flags);
void sdl3_Quit(void);

int sdl3_GetVersion(void); /* returns 3002010 for version 3.2.10 */
const char* sdl3_GetRevision(void);
SDL3_END

#ifndef SDL3_LAYER /* the layer's own files use SDL 2's constants, which have the same values */
#define SDL_INIT_AUDIO 0x00000010u
#define SDL_INIT_VIDEO 0x00000020u
#define SDL_INIT_JOYSTICK 0x00000200u
#define SDL_INIT_HAPTIC 0x00001000u
#define SDL_INIT_GAMEPAD 0x00002000u
#define SDL_INIT_SENSOR 0x00008000u
#define SDL_INIT_EVENTS 0x00004000u

#define SDL_Init sdl3_Init
#define SDL_InitSubSystem sdl3_InitSubSystem
#define SDL_QuitSubSystem sdl3_QuitSubSystem
#define SDL_WasInit sdl3_WasInit
#define SDL_Quit sdl3_Quit
#define SDL_GetVersion sdl3_GetVersion
#define SDL_GetRevision sdl3_GetRevision
#endif

#endif
