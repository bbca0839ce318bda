#define SDL3_LAYER
#include "SDL3/SDL_events.h"

#include <SDL2/SDL.h>

static bool translate(const SDL_Event& from, sdl3_Event& to) {
    to = {};
    to.common.timestamp = from.common.timestamp * Uint64{1000000};
    switch (from.type) {
    case SDL_QUIT: to.type = SDL3_EVENT_QUIT; return true;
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
