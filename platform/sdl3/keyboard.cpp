#define SDL3_LAYER
#include "SDL3/SDL_keyboard.h"

#include <SDL2/SDL.h>

// Both SDL versions use one byte per key, which is 0 or 1.
const bool* sdl3_GetKeyboardState(int* count) { return reinterpret_cast<const bool*>(SDL_GetKeyboardState(count)); }
sdl3_Scancode sdl3_GetScancodeFromName(const char* name) { return static_cast<sdl3_Scancode>(SDL_GetScancodeFromName(name)); }
const char* sdl3_GetScancodeName(sdl3_Scancode scancode) { return SDL_GetScancodeName(static_cast<SDL_Scancode>(scancode)); }
sdl3_Keycode sdl3_GetKeyFromName(const char* name) { return sdl3_Keycode(SDL_GetKeyFromName(name)); }
const char* sdl3_GetKeyName(sdl3_Keycode key) { return SDL_GetKeyName(SDL_Keycode(key)); }
sdl3_Keycode sdl3_GetKeyFromScancode(sdl3_Scancode scancode, sdl3_Keymod, bool) {
    return sdl3_Keycode(SDL_GetKeyFromScancode(SDL_Scancode(scancode)));
}
sdl3_Keymod sdl3_GetModState() { return sdl3_Keymod(SDL_GetModState()); }
sdl3_MouseButtonFlags sdl3_GetMouseState(float* x, float* y) {
    int at_x, at_y;
    const Uint32 buttons = SDL_GetMouseState(&at_x, &at_y);
    if (x) *x = float(at_x);
    if (y) *y = float(at_y);
    return buttons;
}
