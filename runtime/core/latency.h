// Time that multiplications, divisions and geometry commands take beside the processor. Guest code's side is
// in runtime/include/guest_cycles.h.
#pragma once

#include "runtime/include/guest_cycles.h"

u32 psx_gte_cmd_latency(u32 command);
// A geometry command starts; it waits for the one before.
void psx_gte_set(CPUState* ctx, u32 latency);
