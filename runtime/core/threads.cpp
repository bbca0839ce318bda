#include "runtime/core/threads.h"

#include "platform/environment.h"
#include "platform/fibers.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/core/traps.h"
#include "runtime/diagnostics/thread_trace.h"
#include "runtime/render_pass/render_pass.h"

namespace {

enum : u32 { PROCESS_BLOCK = 0x108, THREADS_BASE = 0x110, THREADS_SIZE = 0x114 };
// Offsets in a thread's control block.
enum : u32 { TCB_REGISTERS = 8, TCB_PC = 0x88, TCB_HI = 0x8C, TCB_LO = 0x90, TCB_SR = 0x94, TCB_CAUSE = 0x98 };
enum : u32 { K0 = 26 };

void load_registers(CPUState* ctx, u32 tcb) {
    for (u32 n = 1; n < 32; n++)
        if (n != K0) ctx->gpr[n] = ctx->read_word(tcb + TCB_REGISTERS + 4 * n);
    ctx->hi = ctx->read_word(tcb + TCB_HI);
    ctx->lo = ctx->read_word(tcb + TCB_LO);
}

u32 popped(u32 sr) { return (sr & ~0x0Fu) | (sr >> 2 & 0x0F); }

} // namespace

u32 psx_sched_current_tcb(CPUState* ctx) {
    u32 process = ctx->read_word(PROCESS_BLOCK);
    return process ? ctx->read_word(process) : 0;
}

void psx_sched_set_current_tcb(CPUState* ctx, u32 tcb) {
    u32 process = ctx->read_word(PROCESS_BLOCK);
    if (process) ctx->write_word(process, tcb);
}

int psx_tcb_is_valid(CPUState* ctx, u32 tcb) {
    u32 base = ctx->read_word(THREADS_BASE), size = ctx->read_word(THREADS_SIZE), offset = tcb - base;
    return base && size && offset < size && offset % TCB_BYTES == 0;
}

u32 psx_tcb_status(CPUState* ctx, u32 tcb) { return ctx->read_word(tcb); }

void psx_save_context_to_tcb(CPUState* ctx, u32 tcb, u32 resume_pc) {
    thread_trace_note(ctx, THREAD_SAVE, tcb, resume_pc);
    u32 sr = ctx->cop0[COP0_SR];
    for (u32 n = 1; n < 32; n++)
        if (n != K0) ctx->write_word(tcb + TCB_REGISTERS + 4 * n, ctx->gpr[n]);
    ctx->write_word(tcb + TCB_PC, resume_pc);
    ctx->write_word(tcb + TCB_HI, ctx->hi);
    ctx->write_word(tcb + TCB_LO, ctx->lo);
    ctx->write_word(tcb + TCB_SR, (sr & ~0x3Fu) | (sr << 2 & 0x3C));
    ctx->write_word(tcb + TCB_CAUSE, ctx->cop0[COP0_CAUSE]);
}

u32 psx_restore_context_from_tcb(CPUState* ctx, u32 tcb) {
    load_registers(ctx, tcb);
    u32 resume_pc = ctx->read_word(tcb + TCB_PC);
    ctx->cop0[COP0_SR] = popped(ctx->read_word(tcb + TCB_SR));
    ctx->cop0[COP0_CAUSE] = ctx->read_word(tcb + TCB_CAUSE);
    psx_irq_refresh_cause_ip2();
    ctx->gpr[K0] = resume_pc;
    thread_trace_note(ctx, THREAD_RESTORE, tcb, resume_pc);
    return resume_pc;
}

// --- Guest threads on host stacks of their own ---

namespace {

struct HostThread {
    u32 tcb;
    PsxFiber* fiber;
    PsxFiber* return_fiber;
    u32 return_tcb;
    CPUState* ctx;
    bool used, owns_fiber, done;
};
HostThread s_threads[32];
PsxFiber* s_main_fiber;

size_t fiber_stack_bytes() {
    static const size_t bytes = (size_t)env_number("PSX_FIBER_STACK_KB", 1024, 256, 1 << 20) * 1024;
    return bytes;
}

HostThread* host_thread_for(u32 tcb) {
    HostThread* unused = nullptr;
    for (HostThread& t : s_threads) {
        if (t.used && t.tcb == tcb) return &t;
        if (!t.used && !unused) unused = &t;
    }
    if (!unused) trap_crash("BIOS thread fiber table full", HALT_UNSUPPORTED);
    *unused = {};
    unused->tcb = tcb;
    unused->used = true;
    return unused;
}

void run_guest_thread(void* param) {
    HostThread* t = (HostThread*)param;
    for (;;) {
        CPUState* ctx = t->ctx;
        psx_sched_set_current_tcb(ctx, t->tcb);
        u32 pc = psx_restore_context_from_tcb(ctx, t->tcb);
        if (pc) psx_dispatch(ctx, pc);
        t->done = true;
        if (!t->return_fiber) trap_crash("BIOS thread fiber returned with no scheduler target", HALT_PROGRAM_FAILED);
        if (psx_tcb_is_valid(ctx, t->return_tcb)) {
            psx_sched_set_current_tcb(ctx, t->return_tcb);
            psx_restore_context_from_tcb(ctx, t->return_tcb);
        }
        psx_fiber_switch(t->return_fiber);
        trap_crash("BIOS thread fiber returned with no scheduler target", HALT_PROGRAM_FAILED);
    }
}

// Continues `to` on its own host stack. Returns when a thread switches back to the caller's. The caller then has to restore its
// own context.
void switch_fiber(CPUState* ctx, u32 from, u32 to, u32 resume_pc) {
    if (!s_main_fiber && !(s_main_fiber = psx_fiber_convert_thread()))
        trap_crash("psx_fiber_convert_thread failed", HALT_PROGRAM_FAILED);

    HostThread* caller = host_thread_for(from);
    caller->fiber = psx_fiber_current();
    caller->owns_fiber = caller->fiber != s_main_fiber;
    caller->ctx = ctx;
    u32 status = psx_tcb_status(ctx, from);
    if (status == TCB_USED || status == TCB_FREE) psx_save_context_to_tcb(ctx, from, resume_pc);
    if (status == TCB_FREE) caller->done = true; // the thread has closed itself, so no other one will switch back to it

    HostThread* target = host_thread_for(to);
    if (target->done && target->owns_fiber && target->fiber != psx_fiber_current()) {
        psx_fiber_destroy(target->fiber);
        target->fiber = nullptr;
    }
    if (!target->fiber) {
        target->fiber = psx_fiber_create(fiber_stack_bytes(), run_guest_thread, target);
        if (!target->fiber) trap_crash("psx_fiber_create failed for BIOS thread", HALT_PROGRAM_FAILED);
        target->owns_fiber = true;
    }
    target->done = false;
    target->ctx = ctx;
    target->return_fiber = psx_fiber_current();
    target->return_tcb = from;
    psx_sched_set_current_tcb(ctx, to);
    psx_fiber_switch(target->fiber);
    psx_scheduler_take_escape();
}

} // namespace

void psx_threads_reset() {
    for (HostThread& t : s_threads) {
        if (t.used && t.owns_fiber && t.fiber != psx_fiber_current()) psx_fiber_destroy(t.fiber);
        t = {};
    }
}

// --- ChangeThread ---

int psx_can_change_thread(CPUState* ctx, u32 target) {
    return psx_get_in_exception() || (psx_tcb_is_valid(ctx, psx_sched_current_tcb(ctx)) && psx_tcb_is_valid(ctx, target) &&
                                      psx_tcb_status(ctx, target) == TCB_USED);
}

int psx_change_thread(CPUState* ctx, u32 target) {
    u32 current = psx_sched_current_tcb(ctx), resume_pc = ctx->pc + 4;
    const bool in_handler = psx_get_in_exception() != 0;
    const ThreadEventKind kind = target == current ? THREAD_SAME : THREAD_SWITCH;
    thread_trace_note(ctx, in_handler ? THREAD_IN_HANDLER : kind, target, ctx->pc);
    if (in_handler) {
        // Continues the interrupted thread: the handler can't be abandoned halfway for another one.
        if (current) {
            load_registers(ctx, current);
            ctx->gpr[K0] = ctx->read_word(current + TCB_REGISTERS + 4 * K0);
            ctx->pc = ctx->read_word(current + TCB_PC);
        } else {
            ctx->pc = ctx->cop0[COP0_EPC];
        }
        psx_rfe(ctx);
        return 1;
    }
    if (target == current) {
        ctx->pc = 0;
        return 0;
    }
    render_pass_before_escape();
    if (psx_hle_scheduler_enabled()) {
        u32 status = psx_tcb_status(ctx, current);
        if (status == TCB_USED || status == TCB_FREE) psx_save_context_to_tcb(ctx, current, resume_pc);
        psx_sched_set_current_tcb(ctx, target);
        psx_scheduler_resume_thread(current);
    }
    switch_fiber(ctx, current, target, resume_pc);
    psx_sched_set_current_tcb(ctx, current);
    ctx->pc = psx_restore_context_from_tcb(ctx, current);
    return 1;
}
