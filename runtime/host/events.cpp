#include "runtime/host/events.h"

#include "runtime/host/session.h"
#include "runtime/input/input.h"

#include <SDL3/SDL.h>

bool drain_host_events() {
    SDL_Event event;
    while (SDL_PollEvent(&event)) {
        if (event.type == SDL_EVENT_QUIT) session_quit("sdl_window_close");
        if (event.type == SDL_EVENT_GAMEPAD_ADDED) input_gamepad_added();
        if (event.type == SDL_EVENT_GAMEPAD_REMOVED) input_gamepad_removed(event.gdevice.which);
    }
    return !session_quit_requested();
}
