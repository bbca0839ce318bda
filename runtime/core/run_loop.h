// The outermost loop of the guest, and the one place that guest code and devices escape to when they leave all
// host frames at once.
#pragma once

#include "runtime/include/cpu_state.h"

// Runs the guest until psx_stop_guest (returns true), or until it jumps to address 0 (returns false). Begins at ctx->pc or,
// once the kernel has threads, where the current one was saved. Can be called again.
bool psx_scheduler_run(CPUState* ctx);
int psx_scheduler_is_running();

// --- Escapes: with the run loop active they don't return ---
// Continues the guest at pc; when the run loop isn't active, it will start there.
void psx_scheduler_resume_at(u32 pc);
// Continues the BIOS thread that the kernel's process block names. `caller` (0: none) is the thread to go back to
// when that one's dispatch ends.
[[noreturn]] void psx_scheduler_resume_thread(u32 caller);
// Makes psx_scheduler_run return.
void psx_stop_guest();

// An escape from a guest thread's own host stack first switches to the run loop's stack. Call this after each switch, to
// complete the escape.
void psx_scheduler_take_escape();

// --- How BIOS threads are switched ---
// 1: by an escape to the run loop; 0: each guest thread has its own host stack. PSX_HLE_SCHEDULER overrides the default.
int psx_hle_scheduler_enabled();
void psx_hle_scheduler_set_default(int on);
