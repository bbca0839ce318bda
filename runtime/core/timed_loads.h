// What loads cost outside main RAM. Guest code's side is in runtime/include/guest_cycles.h.
#pragma once

#include "runtime/include/guest_cycles.h"

void psx_timed_loads_init(); // reads PSX_LOAD_DELAY, PSX_MMIO_WAIT and PSX_POLL_PROOF
