/* Functions that translated code calls, including those of gte.h. translated_code.h declares the others. Valid C. */
#ifndef RUNTIME_GUEST_RUNTIME_H
#define RUNTIME_GUEST_RUNTIME_H

#include "runtime/include/cpu_state.h"
#include "runtime/include/gte.h"
#include "runtime/include/guest_cycles.h"
#include "runtime/include/guest_memory.h"
#include "runtime/include/precision_hooks.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- System control (coprocessor 0) --- */

/* Executes MTC0. `next` is the address of the next instruction, or 0 in a delay slot. If the write lets a software interrupt
 * through, it is taken before that instruction, as in psx_block_end. */
void psx_mtc0(CPUState* ctx, u32 rd, u32 value, u32 next);

/* Executes RFE. The guest leaves its exception handler at the next block end. For `jr k0; rfe`, that is the end of the jump. */
void psx_rfe(CPUState* ctx);

/* --- Traps --- */

/* Executes SYSCALL. ctx->pc must be its address. If this returns 0, continue with the next instruction. Otherwise leave the
 * code that is running, with ctx->pc as it is. */
int psx_syscall(CPUState* ctx);
void psx_break(CPUState* ctx, u32 code, u32 pc) __attribute__((noreturn));
void psx_unknown_dispatch(CPUState* ctx, u32 address, u32 physical);

/* --- Translated functions --- */

/* Returns whether the translated code at this address may run, because its guest text is unchanged. */
int psx_game_text_native_ok(u32 address);

#ifdef __cplusplus
}
#endif
#endif
