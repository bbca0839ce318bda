// Pauses the guest inside its frame, while a menu is open or a file is missing.
#pragma once

#include <SDL3/SDL_events.h>

// Returns as soon as nothing requires a pause anymore. Returns false if the run should end.
bool host_pause_loops();
// Pauses the guest while the drive with a memory card's file doesn't answer.
void host_wait_for_card();
// Passes the event to the open menu while something else blocks the guest. Returns false if no menu is open.
bool host_pause_event(const SDL_Event& event);
// Called repeatedly during a pause, for development tools. May be null.
extern void (*g_host_pause_round)();
