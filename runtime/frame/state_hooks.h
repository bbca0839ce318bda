// The host's reactions to a savestate that was saved, loaded or refused: messages, and resets of picture and sound.
#pragma once

#include "runtime/state/savestate.h"

extern const StateHooks FRONTEND_STATE_HOOKS;
