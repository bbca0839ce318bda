#include "runtime/interpreter/precise_slice.h"

#include "platform/environment.h"
#include "runtime/core/cycle_windows.h"
#include "runtime/core/cycles.h"
#include "runtime/core/devices.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/interrupts.h"
#include "runtime/interpreter/interpreter_local.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"

#include <algorithm>

int g_psx_precise_slice;
u64 g_slice_fired, g_slice_irq_taken;
u32 g_slice_entry_deliverable;
u32 g_slice_last_block, g_slice_last_first_pc, g_slice_last_first_insn;
u32 g_slice_last_sr, g_slice_last_imask, g_slice_last_istat, g_slice_last_committed;
u32 g_slice_exit_reason, g_slice_exit_iter, g_slice_exit_pc, g_slice_exit_want;
u32 g_slice_exit_dirty, g_slice_exit_in_text, g_slice_exit_dispatchable;

// The most cycles that a block of decoded instructions can take: all of them are geometry commands, and each one
// waits for the previous one.
enum : u32 { LONGEST_RUN = BLOCK_OPS * 48 };

static bool s_always;
static u32 s_margin;
static u32 s_latest_pc;

int psx_precise_slice_init_from_env() {
    s_always = env_is_1("PSX_PRECISE_ALWAYS");
    s_margin = (u32)env_number("PSX_PRECISE_MARGIN", 0, 0);
    return g_psx_precise_slice = env_is_1("PSX_PRECISE_SLICE");
}

u64 psx_slice_begins(u64 cycle) {
    u64 before = (u64)LONGEST_RUN + s_margin;
    return s_always || cycle < before ? 0 : cycle - before;
}

// --- Slices ---

static void begin(const CPUState* ctx, u32 pc) {
    g_slice_fired++;
    g_slice_entry_deliverable = interrupts_next_delivery(ctx) <= psx_cycle_count;
    g_slice_last_block = g_slice_last_first_pc = s_latest_pc = pc;
    psx_peek_word(pc, &g_slice_last_first_insn);
    g_slice_exit_iter = 0;
}

void psx_slice_end(const CPUState* ctx, u32 pc, SliceExit reason) {
    u64 due = std::min(g_psx_next_device_event, interrupts_next_delivery(ctx));
    g_slice_exit_reason = reason;
    g_slice_exit_pc = pc;
    g_slice_exit_want = psx_cycle_count >= psx_slice_begins(due);
    g_slice_exit_dirty = dirty_ram_is_dirty(pc) != 0;
    g_slice_exit_in_text = psx_game_address_in_text(pc) != 0;
    g_slice_exit_dispatchable = !g_slice_exit_in_text || g_slice_exit_dirty || psx_game_is_function_entry(pc) != 0;
}

static void take_interrupt(CPUState* ctx, u32 pc) {
    g_slice_irq_taken++;
    g_slice_last_committed = s_latest_pc;
    g_slice_last_sr = ctx->cop0[COP0_SR];
    g_slice_last_imask = i_mask;
    g_slice_last_istat = i_stat;
    land_load_delay(ctx);
    psx_check_interrupts_at(ctx, pc);
}

bool psx_slice_includes(CPUState* ctx, u32 pc, bool sliced) {
    if (psx_get_in_exception() || g_psx_guest_time_frozen) return false;
    u64 due = std::min(g_psx_next_device_event, interrupts_next_delivery(ctx));
    if (psx_cycle_count < psx_slice_begins(due)) {
        if (sliced) psx_slice_end(ctx, pc, SLICE_REACHED_ADDRESS);
        return false;
    }
    if (!sliced) begin(ctx, pc);
    psx_devices_take_events();
    if (interrupts_next_delivery(ctx) <= psx_cycle_count) take_interrupt(ctx, pc);
    s_latest_pc = pc;
    g_slice_exit_iter++;
    return true;
}

int psx_slice_block_impl(CPUState* ctx, u32 block_pc, u32 n_insns, int force) {
    if (!g_psx_precise_slice || psx_get_in_exception()) return 0;
    bool is_due = (u64)n_insns + s_margin >= devices_cycles_to_irq(i_mask) || interrupts_next_delivery(ctx) <= psx_cycle_count;
    if (!is_due && !s_always && !force) return 0;
    return interpreter_run(ctx, block_pc, 0);
}
