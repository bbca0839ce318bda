// Takes interrupts at the exact instruction, for programs that notice the difference. Normally, interrupts are taken at the
// next block end. PSX_PRECISE_SLICE=1 turns this on.
//
// Translated code and runs of decoded instructions then stop some time before the next event. From there until the event is
// over, the interpreter checks before every instruction whether something is due. Such a stretch is called a slice.
#pragma once

#include "runtime/include/cpu_state.h"

extern "C" {

extern int g_psx_precise_slice; // 1 if slices are on; changes only at start-up
int psx_precise_slice_init_from_env();

// Called at the start of each block by separately built translated code, which doesn't stop by itself. Returns 0 if the block
// can run translated. Otherwise the interpreter has taken over at the block, because something may become due in it or `force` is
// set, and the guest continues at ctx->pc, which may be far beyond the block.
int psx_slice_block_impl(CPUState* ctx, u32 block_pc, u32 n_insns, int force);

// --- The latest slice, and how many there were ---
extern u64 g_slice_fired, g_slice_irq_taken; // number of slices, and of interrupts taken in them
extern u32 g_slice_entry_deliverable;        // whether an interrupt was already pending when the slice began
extern u32 g_slice_last_block, g_slice_last_first_pc, g_slice_last_first_insn; // where the slice began
extern u32 g_slice_last_sr, g_slice_last_imask, g_slice_last_istat;            // registers at its latest interrupt
extern u32 g_slice_last_committed;                                             // last instruction before that interrupt
enum SliceExit : u32 { SLICE_REACHED_ADDRESS = 1, SLICE_UNSUPPORTED = 2 };
extern u32 g_slice_exit_reason, g_slice_exit_iter, g_slice_exit_pc; // `iter`: number of instructions in the slice
extern u32 g_slice_exit_want;                                       // whether an event was still due soon
extern u32 g_slice_exit_dirty, g_slice_exit_in_text, g_slice_exit_dispatchable;
}

// --- For the interpreter and the cycle counter ---
// Returns the cycle at which all other code has to stop for an event at `cycle`.
u64 psx_slice_begins(u64 cycle);
// Called before each instruction. Takes an interrupt if one is due, and returns whether the instruction belongs to a slice.
// `sliced` is the result for the previous instruction.
bool psx_slice_includes(CPUState* ctx, u32 pc, bool sliced);
void psx_slice_end(const CPUState* ctx, u32 pc, SliceExit reason);
