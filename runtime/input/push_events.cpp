#include "runtime/input/push_events.h"

#include "runtime/input/players.h"

#include <SDL3/SDL.h>

bool psx_debug_push_host_key(const char* name, bool down) {
    SDL_Event event = {};
    event.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP;
    event.key.scancode = SDL_GetScancodeFromName(name ? name : "");
    event.key.key = SDL_GetKeyFromName(name ? name : "");
    event.key.down = down;
    return event.key.scancode && SDL_PushEvent(&event);
}

bool psx_debug_push_host_button(const char* name, bool down) {
    const int button = SDL_GetGamepadButtonFromString(name);
    if (button < 0) return false;
    SDL_Event event = {};
    event.type = down ? SDL_EVENT_GAMEPAD_BUTTON_DOWN : SDL_EVENT_GAMEPAD_BUTTON_UP;
    event.gbutton.which = g_players[0].instance;
    event.gbutton.button = u8(button);
    event.gbutton.down = down;
    return SDL_PushEvent(&event);
}

static bool push_click(float x, float y, bool down) {
    SDL_Event event = {};
    event.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP;
    event.button.button = 1;
    event.button.down = down;
    event.button.clicks = 1;
    event.button.x = x;
    event.button.y = y;
    return SDL_PushEvent(&event);
}

bool psx_debug_push_host_mouse(float x, float y, int wheel) {
    SDL_Event event = {};
    event.type = SDL_EVENT_MOUSE_MOTION;
    event.motion.x = x;
    event.motion.y = y;
    if (!SDL_PushEvent(&event)) return false;
    if (!wheel) return push_click(x, y, true) && push_click(x, y, false);
    event = {};
    event.type = SDL_EVENT_MOUSE_WHEEL;
    event.wheel.y = float(wheel);
    event.wheel.mouse_x = x;
    event.wheel.mouse_y = y;
    return SDL_PushEvent(&event);
}
