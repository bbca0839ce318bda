#define SDL3_LAYER
#include "SDL3/SDL_events.h"

#include "joystick_local.h"

static bool translate(const SDL_Event& from, sdl3_Event& to) {
    to = {};
    to.common.timestamp = from.common.timestamp * Uint64{1000000};
    switch (from.type) {
    case SDL_QUIT: to.type = SDL3_EVENT_QUIT; return true;
    case SDL_CONTROLLERDEVICEADDED:
        to.type = SDL3_EVENT_GAMEPAD_ADDED;
        to.gdevice.which = instance_id(SDL_JoystickGetDeviceInstanceID(from.cdevice.which));
        return true;
    case SDL_CONTROLLERDEVICEREMOVED:
        to.type = SDL3_EVENT_GAMEPAD_REMOVED;
        to.gdevice.which = instance_id(from.cdevice.which);
        return true;
    default: return false;
    }
}

bool sdl3_PollEvent(sdl3_Event* event) {
    SDL_Event next;
    while (SDL_PollEvent(&next))
        if (translate(next, *event)) return true;
    return false;
}

void sdl3_PumpEvents() { SDL_PumpEvents(); }
