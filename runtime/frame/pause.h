// Pauses the guest inside its frame, while a menu is open or a file is missing.
#pragma once

#include <SDL3/SDL_events.h>

// Returns when nothing requires a pause any more. False: the run is to end.
bool host_pause_loops();
void host_wait_for_card(); // pauses while a card's drive doesn't answer
// Passes the event to an open menu while something else blocks the guest. False: no menu is open.
bool host_pause_event(const SDL_Event& event);
extern void (*g_host_pause_round)(); // called repeatedly during a pause, for development tools; may be null
