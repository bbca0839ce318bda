// The outermost loop that runs the guest. Guest code and devices escape to it when they have to leave all host frames at once.
#pragma once

#include "runtime/include/cpu_state.h"

// Runs the guest. Returns true after psx_stop_guest, or false if the guest has jumped to address 0. Begins at ctx->pc or, once
// the kernel has threads, where the current thread was saved. Can be called again.
bool psx_scheduler_run(CPUState* ctx);

// --- Escapes: with the run loop active they don't return ---
// Continues the guest at pc. If the run loop isn't active, the guest will start there.
void psx_scheduler_resume_at(u32 pc);
// Continues the BIOS thread that the kernel's process block names. `caller` is the thread that continues when that thread's
// dispatch ends, or 0 if there is none.
[[noreturn]] void psx_scheduler_resume_thread(u32 caller);
// Makes psx_scheduler_run return.
void psx_stop_guest();

// An escape from a guest thread's own host stack first switches to the run loop's stack. Call this after each switch, to
// complete the escape.
void psx_scheduler_take_escape();

// --- How BIOS threads are switched ---
// Returns 1 if threads are switched by an escape to the run loop, or 0 if each guest thread has its own host stack.
// PSX_HLE_SCHEDULER overrides the default.
int psx_hle_scheduler_enabled();
void psx_hle_scheduler_set_default(int on);
