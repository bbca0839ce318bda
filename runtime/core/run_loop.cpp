#include "runtime/core/run_loop.h"

#include "platform/environment.h"
#include "platform/fibers.h"
#include "platform/jump.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/threads.h"
#include "runtime/core/traps.h"
#include "runtime/hooks/data_shards.h"
#include "runtime/hooks/overrides.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/render_pass/render_pass.h"

#include <cstdlib>

namespace {

enum Escape : u32 { RESUME_THREAD, RESUME_AT, END };

CPUState* s_ctx;
bool s_running, s_stopped;
JumpPoint s_target;
PsxFiber* s_fiber; // the fiber on whose stack the run loop runs

Escape s_escape;
u32 s_resume_pc;
bool s_escape_waits; // set while an escape still has to be completed on the run loop's stack

u32 s_caller_tcb; // the thread that continues when the current one's dispatch ends

[[noreturn]] void leave() {
    render_pass_before_escape();
    if (psx_fiber_current() != s_fiber) {
        s_escape_waits = true;
        psx_fiber_switch(s_fiber);
        abort(); // not reached: the run loop drops this stack
    }
    jump_to(s_target);
}

void drop_host_frames() {
    g_psx_dispatch_depth = 0;
    g_guest_place.loop = 0;
    psx_threads_reset();
    psx_cycles_reset_after_escape();
    interrupts_reset_after_escape();
    func_override_reset_after_escape();
    ds_note_thread_switch();
}

u32 address_to_resume(CPUState* ctx) {
    u32 tcb = psx_sched_current_tcb(ctx);
    if (!psx_tcb_is_valid(ctx, tcb)) return ctx->pc;
    u32 pc = psx_restore_context_from_tcb(ctx, tcb);
    if (!pc) trap_crashf("scheduler: TCB 0x%08X has non-dispatchable resume PC 0x%08X", tcb, pc);
    return pc;
}

// Runs the guest until an escape, or until the current thread's dispatch ends. Returns false if the run is over.
bool run_until_escape(CPUState* ctx) {
    Escape why = s_escape;
    s_escape = RESUME_THREAD;
    s_stopped = why == END;
    if (s_stopped) return false;
    u32 pc = s_resume_pc;
    if (why == RESUME_AT) {
        ctx->pc = pc;
        // An interrupt that was due when the state was saved is due now, before the next instruction.
        psx_check_interrupts_at(ctx, pc);
    } else {
        pc = address_to_resume(ctx);
    }
    psx_dispatch(ctx, pc);

    u32 caller = s_caller_tcb;
    s_caller_tcb = 0;
    if (!psx_tcb_is_valid(ctx, caller) || caller == psx_sched_current_tcb(ctx)) return false;
    psx_sched_set_current_tcb(ctx, caller);
    return true;
}

} // namespace

bool psx_scheduler_run(CPUState* ctx) {
    s_ctx = ctx;
    s_fiber = psx_fiber_convert_thread();
    s_running = true;
    if (jump_set(s_target)) drop_host_frames();
    while (run_until_escape(s_ctx)) {
    }
    s_running = false;
    return s_stopped;
}

void psx_scheduler_resume_at(u32 pc) {
    if (!pc) trap_crashf("savestate restore: non-dispatchable resume PC 0x%08X", pc);
    s_escape = RESUME_AT;
    s_resume_pc = pc;
    if (s_running) leave();
}

void psx_scheduler_resume_thread(u32 caller) {
    s_escape = RESUME_THREAD;
    s_caller_tcb = caller;
    leave();
}

void psx_scheduler_take_escape() {
    if (!s_escape_waits) return;
    s_escape_waits = false;
    jump_to(s_target);
}

void psx_stop_guest() {
    if (!s_running) return;
    s_escape = END;
    leave();
}

static int s_scheduler_default = 1;
void psx_hle_scheduler_set_default(int on) { s_scheduler_default = on != 0; }
int psx_hle_scheduler_enabled() {
    static const int decided = env_on("PSX_HLE_SCHEDULER", s_scheduler_default != 0);
    return decided;
}
