// Saves and loads the kernel's threads, which are 192-byte control blocks in guest RAM.
#pragma once

#include "runtime/include/cpu_state.h"

enum : u32 { TCB_BYTES = 192, TCB_FREE = 0x1000, TCB_USED = 0x4000 };

u32 psx_sched_current_tcb(CPUState* ctx); // 0 before the kernel has set up its threads
void psx_sched_set_current_tcb(CPUState* ctx, u32 tcb);
int psx_tcb_is_valid(CPUState* ctx, u32 tcb);
u32 psx_tcb_status(CPUState* ctx, u32 tcb);

void psx_save_context_to_tcb(CPUState* ctx, u32 tcb, u32 resume_pc);
u32 psx_restore_context_from_tcb(CPUState* ctx, u32 tcb); // returns the resume address

// Handle the guest's request to switch to another thread, which is system call 3. If psx_can_change_thread returns 0, leave the
// call to the guest's kernel, because programs also switch to blocks outside its table. psx_change_thread returns what
// psx_syscall returns, or doesn't return.
int psx_can_change_thread(CPUState* ctx, u32 tcb);
int psx_change_thread(CPUState* ctx, u32 tcb);

// Frees the host stacks of guest threads. Called by the run loop after an escape.
void psx_threads_reset();
