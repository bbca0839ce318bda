// Cooperative threads: several host stacks taking turns on one thread. A fiber belongs to the thread that
// made it.
#pragma once

#include "common/types.h"

struct PsxFiber;

// Makes the calling thread a fiber, so that it can switch to others. Returns the current fiber if it already is one.
PsxFiber* psx_fiber_convert_thread();
PsxFiber* psx_fiber_current(); // null on a thread that wasn't converted

// Creates a suspended fiber that will run entry(param) at the first switch to it. `entry` must never return. Returns null if
// memory is short. Running past the end of the fiber's stack causes a fault.
PsxFiber* psx_fiber_create(size_t stack_bytes, void (*entry)(void*), void* param);

// Suspends the current fiber and continues `fiber`. Returns when something switches back.
void psx_fiber_switch(PsxFiber* fiber);

// Frees a suspended fiber and its stack; frames on it are dropped, not unwound. Null is ignored.
void psx_fiber_destroy(PsxFiber* fiber);

// Gets the lowest address and the end of the stack that the caller runs on, whether that is a fiber's or a thread's. Both are 0
// on a thread that was never converted; crash_signals_add_thread converts threads, too. Safe in signal handlers.
void psx_fiber_stack_bounds(uintptr_t* lowest, uintptr_t* end);
