/* Keys, identified by their place on the keyboard or by what they write, and the mouse's buttons. */
#ifndef SDL3_KEYBOARD_H
#define SDL3_KEYBOARD_H

#include "SDL3/SDL_stdinc.h"

typedef enum sdl3_Scancode { /* the keys' USB codes, as in SDL 2 */
                             SDL3_SCANCODE_UNKNOWN = 0,
                             SDL3_SCANCODE_COUNT = 512
} sdl3_Scancode;
typedef Uint32 sdl3_Keycode; /* the letter that a key writes, or its scancode and bit 30; SDL 2 has the same */
typedef Uint16 sdl3_Keymod;
typedef Uint32 sdl3_MouseButtonFlags;

SDL3_BEGIN
const bool* sdl3_GetKeyboardState(int* count);            /* the held keys; stays valid, and is updated with events */
sdl3_Scancode sdl3_GetScancodeFromName(const char* name); /* 0 if there is no such key */
const char* sdl3_GetScancodeName(sdl3_Scancode scancode); /* never null */
sdl3_Keycode sdl3_GetKeyFromName(const char* name);       /* 0 if there is no such key */
const char* sdl3_GetKeyName(sdl3_Keycode key);            /* never null */
/* Returns the key at that place on the player's keyboard. SDL 2 ignores the modifiers. */
sdl3_Keycode sdl3_GetKeyFromScancode(sdl3_Scancode scancode, sdl3_Keymod modifiers, bool for_events);
sdl3_Keymod sdl3_GetModState(void);
sdl3_MouseButtonFlags sdl3_GetMouseState(float* x, float* y);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_SCANCODE_UNKNOWN SDL3_SCANCODE_UNKNOWN
#define SDL_SCANCODE_COUNT SDL3_SCANCODE_COUNT

#define SDL_KMOD_NONE 0x0000u
#define SDL_KMOD_SHIFT 0x0003u
#define SDL_KMOD_CTRL 0x00C0u
#define SDL_KMOD_ALT 0x0300u

#define SDLK_BACKSPACE 0x08u
#define SDLK_RETURN 0x0Du
#define SDLK_ESCAPE 0x1Bu
#define SDLK_SPACE 0x20u
#define SDLK_MINUS 0x2Du
#define SDLK_0 0x30u
#define SDLK_1 0x31u
#define SDLK_9 0x39u
#define SDLK_EQUALS 0x3Du
#define SDLK_C 0x63u
#define SDLK_F 0x66u
#define SDLK_L 0x6Cu
#define SDLK_M 0x6Du
#define SDLK_S 0x73u
#define SDLK_F10 0x40000043u
#define SDLK_RIGHT 0x4000004Fu
#define SDLK_LEFT 0x40000050u
#define SDLK_DOWN 0x40000051u
#define SDLK_UP 0x40000052u
#define SDLK_KP_ENTER 0x40000058u

#define SDL_Scancode sdl3_Scancode
#define SDL_Keycode sdl3_Keycode
#define SDL_Keymod sdl3_Keymod
#define SDL_MouseButtonFlags sdl3_MouseButtonFlags
#define SDL_GetKeyboardState sdl3_GetKeyboardState
#define SDL_GetScancodeFromName sdl3_GetScancodeFromName
#define SDL_GetScancodeName sdl3_GetScancodeName
#define SDL_GetKeyFromName sdl3_GetKeyFromName
#define SDL_GetKeyName sdl3_GetKeyName
#define SDL_GetKeyFromScancode sdl3_GetKeyFromScancode
#define SDL_GetModState sdl3_GetModState
#define SDL_GetMouseState sdl3_GetMouseState
#endif

#endif
