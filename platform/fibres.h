// Cooperative threads: several host stacks taking turns on one thread. A fibre belongs to the thread that
// made it.
#pragma once

#include "common/types.h"

struct PsxFiber;

// Makes the calling thread a fibre, so that it can switch to others; when it already is one, the current
// fibre.
PsxFiber* psx_fiber_convert_thread();
PsxFiber* psx_fiber_current(); // null on a thread that wasn't converted

// A suspended fibre that will run entry(param) at the first switch to it. `entry` must never return. Null
// when memory is short. Running past the end of its stack faults.
PsxFiber* psx_fiber_create(size_t stack_bytes, void (*entry)(void*), void* param);

// Suspends the current fibre and continues `fiber`. Returns when something switches back.
void psx_fiber_switch(PsxFiber* fiber);

// Frees a suspended fibre and its stack; frames on it are dropped, not unwound. Null is ignored.
void psx_fiber_destroy(PsxFiber* fiber);

// Lowest address and end of the stack that the caller runs on, fibre or not. Both 0 on a thread that never
// was converted (crash_signals_add_thread converts too). Safe in signal handlers.
void psx_fiber_stack_bounds(uintptr_t* lowest, uintptr_t* end);
