#include "runtime/core/interrupts.h"

#include "platform/jump.h"
#include "runtime/core/cycle_windows.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/run_loop.h"
#include "runtime/core/traps.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/include/gte.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <bit>
#include <utility>

enum : u32 {
    SR_ENABLE = 1,
    CAUSE_SOFTWARE = 0x300,
    CAUSE_HARDWARE = 0x400, // set while any line is set in both i_stat and i_mask
    CAUSE_PENDING = CAUSE_SOFTWARE | CAUSE_HARDWARE,
    IRQ_BITS = (1 << IRQ_LINES) - 1
};

// --- Controller ---

static u32 s_no_cause;
static u32* s_cause = &s_no_cause;

void psx_irq_refresh_cause_ip2() {
    *s_cause &= ~CAUSE_HARDWARE;
    if (i_stat & i_mask & IRQ_BITS) *s_cause |= CAUSE_HARDWARE;
    psx_update_next_service();
}

void psx_irq_set_cause_ptr(u32* cause) {
    s_cause = cause;
    psx_irq_refresh_cause_ip2();
}

void psx_irq_raise(u32 line, u32 detail) {
    i_stat |= 1u << (line & 31);
    event_ring_record_aux(EVENT_ISTAT_RAISE, line, detail);
    psx_irq_refresh_cause_ip2();
}

// --- Handlers that run ---

struct Handler {
    Handler* outer;
    JumpPoint left;
    u32 epc, sp;      // of the interrupted code
    u32 acknowledged; // lines that the handler has acknowledged
    u64 number;       // the interrupt's number in the trace
    u64 entered;      // cycle at which the handler was entered
    u32 pending;      // lines that were pending at that time
};
static Handler* s_handler; // the innermost handler on the host's stack; null if there is none
static bool s_returning;   // the innermost handler has executed RFE
static u64 s_cooldown;     // no interrupt is taken before this cycle
static InterruptStats s_stats;
static Ring<InterruptRecord> s_trace;

// Returns whether two nested handlers already run on the host's stack. A third one drops all host frames instead.
static bool handler_stack_is_full() { return s_handler && s_handler->outer; }

int psx_get_in_exception() { return s_handler != nullptr; }
const InterruptStats& psx_interrupt_stats() { return s_stats; }
Ring<InterruptRecord>& psx_interrupt_trace() { return s_trace; }

void psx_irq_acknowledge(u32 lines) {
    if (s_handler) s_handler->acknowledged |= i_stat & lines;
    s_stats.acknowledged_vblanks += (i_stat & lines) >> IRQ_VBLANK & 1;
    i_stat &= ~lines;
    psx_irq_refresh_cause_ip2();
}

// Gives the interrupted code some cycles before the next interrupt. It gets many if the handler has acknowledged nothing,
// because the handler would be called again and again. Transfers on the serial port can't wait.
static void set_cooldown(u32 acknowledged) {
    enum : u32 { SIO = 1 << IRQ_SIO, AFTER_HANDLER = 128, AFTER_IDLE_HANDLER = 8192 };
    u32 pending = i_stat & i_mask & IRQ_BITS;
    if (pending && !acknowledged) {
        s_cooldown = psx_cycle_count + AFTER_IDLE_HANDLER;
    } else if ((pending | acknowledged) & SIO) {
        s_cooldown = 0;
    } else {
        s_cooldown = psx_cycle_count + AFTER_HANDLER;
    }
}

// Drops all host frames and continues at pc.
[[noreturn]] static void continue_elsewhere(u32 pc) {
    s_stats.escapes++;
    psx_scheduler_resume_at(pc);
    __builtin_unreachable();
}

int psx_rfe_mark_escape() {
    s_returning = s_handler != nullptr;
    psx_update_next_service();
    return s_returning;
}

void psx_rfe(CPUState* ctx) {
    u32& sr = ctx->cop0[COP0_SR];
    sr = (sr & ~0x0Fu) | (sr >> 2 & 0x0F);
    psx_rfe_mark_escape();
}

static void count_exit(const Handler& handler) {
    const u64 cycles = psx_cycle_count - handler.entered;
    s_stats.exits++;
    s_stats.handler_cycles += cycles;
    if (!handler.pending) s_stats.line_cycles[IRQ_LINES] += cycles;
    for (u32 line = 0; line < IRQ_LINES; line++)
        if (handler.pending >> line & 1) s_stats.line_cycles[line] += cycles;
}

// Called at the end of the block with the RFE. The guest continues at pc.
static void leave_handler(const CPUState* ctx, u32 pc) {
    s_returning = false;
    count_exit(*s_handler);
    set_cooldown(s_handler->acknowledged);
    if (InterruptRecord* record = s_trace.get(s_handler->number)) {
        record->exit_cycle = psx_cycle_count;
        record->exit_pc = pc;
        record->exit_ra = ctx->gpr[31];
        record->exit_v0 = ctx->gpr[2];
        record->exit_v1 = ctx->gpr[3];
    }
    if (pc == s_handler->epc && ctx->gpr[29] == s_handler->sp) jump_to(s_handler->left);
    continue_elsewhere(pc);
}

// --- Delivery ---

static void count_delivery(u32 pending) {
    s_stats.taken++;
    if (!pending) s_stats.deliveries[IRQ_LINES]++;
    for (u32 line = 0; line < IRQ_LINES; line++) s_stats.deliveries[line] += pending >> line & 1;
}

// Runs the geometry command at pc, if there is one. An interrupted geometry command still runs on the console, although EPC
// points to it. The guest's handlers know that, and step over it.
static void finish_geometry_command(CPUState* ctx, u32 pc) {
    enum : u32 { KIND = 0xFE000000, GEOMETRY_COMMAND = 0x4A000000 };
    u32 word;
    if (psx_peek_word(pc, &word) && (word & KIND) == GEOMETRY_COMMAND) gte_execute(ctx, word & ~KIND);
}

static void deliver(CPUState* ctx, u32 pc) {
    finish_geometry_command(ctx, pc);
    u32 pending = i_stat & i_mask & IRQ_BITS;
    count_delivery(pending);
    event_ring_record_aux(EVENT_IRQ_DELIVER, (u32)std::countr_zero(pending), pc);
    s_trace.push({psx_cycle_count, 0, (u32)interrupts_vblank_count(), ctx->cop0[COP0_SR], i_stat, i_mask, pc, ctx->gpr[29],
                  ctx->gpr[31], ctx->gpr[2], ctx->gpr[3], 0, 0, 0, 0});
    u32 vector = psx_enter_exception(ctx, INTERRUPT, pc, false);
    if (handler_stack_is_full()) continue_elsewhere(vector);

    Handler handler = {s_handler, {}, pc, ctx->gpr[29], 0, s_trace.total() - 1, psx_cycle_count, pending};
    int depth = g_psx_dispatch_depth;
    u32 entry_pc = ctx->pc;
    const GuestPlace place = g_guest_place;
    const u32 last_store = g_debug_last_store_pc;
    s_handler = &handler;
    if (!jump_set(handler.left)) {
        g_psx_dispatch_depth = 0;
        psx_dispatch(ctx, vector);
        trap_jump_to_null(ctx);
    }
    s_handler = handler.outer;
    g_psx_dispatch_depth = depth;
    g_guest_place = place;
    g_debug_last_store_pc = last_store;
    ctx->pc = entry_pc;
}

static bool is_deliverable(const CPUState* ctx, u32 causes) {
    u32 sr = ctx->cop0[COP0_SR];
    return (sr & SR_ENABLE) && (sr & ctx->cop0[COP0_CAUSE] & causes);
}

void psx_mtc0(CPUState* ctx, u32 rd, u32 value, u32 next) {
    if (rd == COP0_CAUSE) {
        ctx->cop0[rd] = (ctx->cop0[rd] & ~CAUSE_SOFTWARE) | (value & CAUSE_SOFTWARE);
    } else if (rd != COP0_PRID) {
        ctx->cop0[rd] = value;
    }
    if (rd != COP0_SR && rd != COP0_CAUSE) return;
    psx_update_next_service();
    if (next && is_deliverable(ctx, CAUSE_SOFTWARE)) psx_check_interrupts_at(ctx, next);
}

// Returns what a pending interrupt is waiting for. That is the first question when a game hangs.
static PsxIrqGate gate_of(const CPUState* ctx) {
    if (!(*s_cause & CAUSE_PENDING)) return GATE_OPEN;
    const bool is_enabled = ctx->cop0[COP0_SR] & SR_ENABLE;
    if (s_handler && !is_enabled) return GATE_IN_HANDLER;
    if (psx_cycle_count < s_cooldown) return GATE_COOLDOWN;
    if (!is_enabled) return GATE_DISABLED;
    return is_deliverable(ctx, CAUSE_PENDING) ? GATE_OPEN : GATE_MASKED;
}

static void note_gate(const CPUState* ctx, u32 pc) {
    static PsxIrqGate s_gate;
    const PsxIrqGate before = std::exchange(s_gate, gate_of(ctx));
    if (s_gate != before && s_gate != GATE_OPEN) event_ring_record_aux(EVENT_IRQ_GATE, s_gate, pc);
}

u64 interrupts_next_delivery(const CPUState* ctx) {
    return is_deliverable(ctx, CAUSE_PENDING) && !s_returning ? s_cooldown : ~0ull;
}

// --- Polls ---

enum : u32 { MAX_POLLS = 8, POLL_INTERVAL = 32768 };
static PsxPoll s_polls[MAX_POLLS];
static u32 s_poll_count;
static u64 s_next_poll;
static bool s_poll_soon;

static u32 s_host_calls;
void psx_snapshot_host_call_begin() { s_host_calls++; }
void psx_snapshot_host_call_end() { s_host_calls--; }
u32 psx_snapshot_host_call_depth() { return s_host_calls; }
void psx_snapshot_host_call_restore(u32 depth) { s_host_calls = depth; }

void psx_poll_add(PsxPoll poll) {
    if (s_poll_count < MAX_POLLS) s_polls[s_poll_count++] = poll;
}

void psx_poll_soon() {
    s_next_poll = 0;
    s_poll_soon = s_poll_count != 0;
    psx_update_next_service();
}

// Returns whether to run the polls now. They may save a state, and savestates don't contain the cooldown, so the polls wait
// until it is over.
static bool poll_is_due() {
    return s_poll_count && !s_handler && !s_host_calls && psx_cycle_count >= std::max(s_next_poll, s_cooldown);
}

static void run_polls(CPUState* ctx, u32 pc) {
    s_next_poll = psx_cycle_count + POLL_INTERVAL;
    s_poll_soon = false;
    for (u32 i = 0; i < s_poll_count; i++) s_polls[i](ctx, pc);
}

// --- The check ---

u64 interrupts_next_check() {
    if (s_returning || s_poll_soon || psx_idle_is_looking()) return 0;
    return *s_cause & CAUSE_PENDING ? s_cooldown : ~0ull;
}

void psx_check_interrupts_at(CPUState* ctx, u32 pc) {
    if (g_psx_guest_time_frozen) return;
    s_stats.checks++;
    if (s_returning) leave_handler(ctx, pc);
    if (poll_is_due()) run_polls(ctx, pc);
    if (!is_deliverable(ctx, CAUSE_PENDING)) {
        psx_idle_note_check(ctx, pc);
    } else if (psx_cycle_count >= s_cooldown) {
        deliver(ctx, pc);
    }
    if (__builtin_expect(g_event_ring.armed(), false)) note_gate(ctx, pc);
    psx_update_next_service();
}

// --- Reset ---

void interrupts_reset_after_escape() {
    s_handler = nullptr;
    s_host_calls = 0;
    s_returning = false;
    psx_idle_forget();
}

void interrupts_resync_after_restore() {
    interrupts_reset_after_escape();
    s_cooldown = s_next_poll = 0;
    psx_irq_refresh_cause_ip2();
}

void interrupts_init() {
    i_stat = i_mask = 0;
    s_stats = {};
    interrupts_resync_after_restore();
}
