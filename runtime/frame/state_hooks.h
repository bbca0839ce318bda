// What the player sees and hears of savestates.
#pragma once

#include "runtime/state/savestate.h"

extern const StateHooks FRONTEND_STATE_HOOKS;
