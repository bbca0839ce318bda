// What the host does when a savestate was saved, loaded or refused: messages, and resets of picture and sound.
#pragma once

#include "runtime/state/savestate.h"

extern const StateHooks FRONTEND_STATE_HOOKS;
