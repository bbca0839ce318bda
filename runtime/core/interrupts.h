// The interrupt controller, and the one place where an interrupt becomes an exception of the guest.
//
// An interrupt's handler runs as a nested call inside the block end that took it. When the handler returns to the
// interrupted place, so does that call. If it continues anywhere else, as with a thread switch, all host frames are dropped and
// the run loop continues there; nothing is lost, since all of the guest is in its CPUState.
#pragma once

#include "common/ring.h"
#include "runtime/include/guest_runtime.h"

// Lines of I_STAT and I_MASK.
enum : u32 {
    IRQ_VBLANK,
    IRQ_GPU,
    IRQ_CDROM,
    IRQ_DMA,
    IRQ_TIMER0,
    IRQ_TIMER1,
    IRQ_TIMER2,
    IRQ_SIO,
    IRQ_SIO1,
    IRQ_SPU,
    IRQ_LIGHTPEN,
    IRQ_LINES
};

// --- Start-up ---
void interrupts_init();
// Sets the guest's Cause register, whose hardware bit follows the controller. Call this after interrupts_init.
void psx_irq_set_cause_ptr(u32* cause);

// --- Controller ---
// Called by a device to raise its line.
void psx_irq_raise(u32 line, u32 detail);
// Called when the guest acknowledges lines. Each line has one bit.
void psx_irq_acknowledge(u32 lines);
// Call this after every other change of i_stat or i_mask (runtime/memory/memory.h).
void psx_irq_refresh_cause_ip2();

// --- Delivery ---
// Takes an interrupt if one is due. The guest is about to continue at `pc`. Returns when the guest is back there, or not at all
// if it continues elsewhere. psx_block_end calls this when needed.
void psx_check_interrupts_at(CPUState* ctx, u32 pc);
// Returns the first cycle at which a block end has to call psx_check_interrupts_at, or all ones while nothing is pending.
u64 interrupts_next_check();
// Returns the first cycle at which the pending interrupt can be taken, or all ones if there is none.
u64 interrupts_next_delivery(const CPUState* ctx);
// Returns whether an interrupt handler is running on the host's stack.
int psx_get_in_exception();
// Does the same as psx_rfe, but leaves the status register alone, because overlay libraries change that themselves. Returns the
// same as psx_get_in_exception().
int psx_rfe_mark_escape();

// Called by the run loop after an escape, which has dropped the handlers' host frames.
void interrupts_reset_after_escape();
// Call this after loading a savestate, which includes i_stat and i_mask.
void interrupts_resync_after_restore();

// --- Periodic host work on the emulation thread ---
// A poll runs about a thousand times per guest second, at a block end outside any handler. It can save the machine or load
// another state there, because all of the guest is in ctx, and the guest continues at pc.
using PsxPoll = void (*)(CPUState* ctx, u32 pc);
void psx_poll_add(PsxPoll poll);
// Runs the polls at the next block end outside any handler.
void psx_poll_soon();
// Call these before and after host code that calls a guest function. No polls run in between, because a state that is saved
// during such a call couldn't be continued.
void psx_snapshot_host_call_begin();
void psx_snapshot_host_call_end();
u32 psx_snapshot_host_call_depth();
// Call this after a jump out of some of these calls, with the depth from before those calls.
void psx_snapshot_host_call_restore(u32 depth);

// --- Diagnostics ---
struct InterruptStats {
    u64 checks;                     // block ends at which interrupts and polls were checked
    u64 taken;                      // number of interrupts that were taken
    u64 deliveries[IRQ_LINES + 1];  // interrupts by pending line; the last element counts software interrupts
    u64 line_cycles[IRQ_LINES + 1]; // cycles spent in handlers, by the same lines
    u64 exits, escapes;             // handlers that ended, and how often all host frames were dropped to enter or leave one
    u64 handler_cycles;
    u64 acknowledged_vblanks; // vertical blanks that the guest has acknowledged
};
const InterruptStats& psx_interrupt_stats();

struct InterruptRecord {
    u64 cycle, exit_cycle; // `exit_cycle` is 0 if the end of the handler wasn't recorded
    u32 frame, status, i_stat, i_mask;
    u32 pc, sp, ra, v0, v1;                 // registers of the interrupted code
    u32 exit_pc, exit_ra, exit_v0, exit_v1; // registers with which the guest continued after the handler
};
enum : u32 { INTERRUPT_RECORDS = 4096 };
Ring<InterruptRecord>& psx_interrupt_trace(); // only recorded while armed
