// Cooperative threads: several host stacks taking turns on one thread. A fiber belongs to the thread that
// made it.
#pragma once

#include "common/types.h"

struct PsxFiber;

// Makes the calling thread a fiber, so that it can switch to others. Returns the current fiber if it already is one.
PsxFiber* psx_fiber_convert_thread();
PsxFiber* psx_fiber_current(); // null on a thread that wasn't converted

// A suspended fiber that will run entry(param) at the first switch to it. `entry` must never return. Null
// when memory is short. Running past the end of its stack faults.
PsxFiber* psx_fiber_create(size_t stack_bytes, void (*entry)(void*), void* param);

// Suspends the current fiber and continues `fiber`. Returns when something switches back.
void psx_fiber_switch(PsxFiber* fiber);

// Frees a suspended fiber and its stack; frames on it are dropped, not unwound. Null is ignored.
void psx_fiber_destroy(PsxFiber* fiber);

// Lowest address and end of the stack that the caller runs on, fiber or not. Both 0 on a thread that never
// was converted (crash_signals_add_thread converts too). Safe in signal handlers.
void psx_fiber_stack_bounds(uintptr_t* lowest, uintptr_t* end);
