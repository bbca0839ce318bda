// The outermost loop of the guest, and the one place that guest code and devices escape to when they leave all
// host frames at once.
#pragma once

#include "runtime/include/cpu_state.h"

// Runs the guest from ctx->pc until psx_stop_guest; false: until it jumped to address 0. May be called again.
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

// An escape from a guest thread's own host stack first switches to the run loop's; whoever wakes up there calls this.
void psx_scheduler_take_escape();

// --- How BIOS threads are switched ---
// 1: by leaving to the run loop; 0: each guest thread on a host stack of its own. PSX_HLE_SCHEDULER wins over the
// default.
int psx_hle_scheduler_enabled();
void psx_hle_scheduler_set_default(int on);
