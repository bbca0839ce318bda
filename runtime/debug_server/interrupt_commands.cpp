// Debug commands for interrupts: which ones are pending, which were delivered, and how their handlers ended.
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/memory/memory.h"

#include <iterator>

static void tell_state(const DebugRequest& request, DebugReply& reply) {
    const u32 status = request.cpu->cop0[COP0_SR];
    reply.hex("i_stat", i_stat).hex("i_mask", i_mask).hex("pending", i_stat & i_mask).hex("cop0_sr", status);
    reply.number("IEc", status & 1).number("IM2", status >> 10 & 1).number("BEV", status >> 22 & 1);
    reply.hex("dpcr", dma_get_dpcr()).hex("dicr", dma_get_dicr());
}

static void tell_deliveries(const DebugRequest&, DebugReply& reply) {
    static const char* const NAMES[] = {"vblank", "gpu",  "cdrom", "dma", "tmr0",     "tmr1",
                                        "tmr2",   "sio0", "sio1",  "spu", "lightpen", "sw"};
    static_assert(std::size(NAMES) == IRQ_LINES + 1);
    const InterruptStats& stats = psx_interrupt_stats();
    reply.number("cycle", i64(psx_cycle_count)).number("frame", i64(interrupts_vblank_count()));
    reply.number("deliveries", i64(stats.taken)).number("exits", i64(stats.exits));
    reply.number("escapes", i64(stats.escapes)).number("exc_cycles", i64(stats.handler_cycles)).object("src");
    for (u32 line = 0; line <= IRQ_LINES; line++) {
        reply.object(NAMES[line]).number("n", i64(stats.deliveries[line]));
        reply.number("cyc", i64(stats.line_cycles[line])).close();
    }
}

static void list_deliveries(const DebugRequest& request, DebugReply& reply) {
    Ring<InterruptRecord>& ring = psx_interrupt_trace();
    if (!ring.armed() && !ring.arm(INTERRUPT_RECORDS)) return reply.fail("oom");
    const DebugRange frames = frames_wanted(request);
    list_ring(
        reply, ring, ring_list(request, 128, INTERRUPT_RECORDS),
        [=](u64, const InterruptRecord& r) { return frames.holds(r.frame); },
        [](DebugReply& to, u64 n, const InterruptRecord& r) {
            to.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).number("frame", r.frame);
            to.hex("sr", r.status).hex("istat", r.i_stat).hex("imask", r.i_mask).hex("take_pc", r.pc);
            to.hex("entry_sp", r.sp).hex("ra_saved", r.ra).hex("exit_pc", r.exit_pc);
            to.hex("ra_exit", r.exit_ra).hex("v0_saved", r.v0).hex("v0_exit", r.exit_v0);
            to.hex("v1_saved", r.v1).hex("v1_exit", r.exit_v1).number("exit_cycle", i64(r.exit_cycle)).close();
        });
}

// Lists the guest's writes to the interrupt mask. Bit 7 enables the serial port's interrupt.
static void list_masks(const DebugRequest& request, DebugReply& reply) {
    if (!register_trace_arm()) return reply.fail("oom");
    constexpr u32 MASK = 0x1F801074;
    Ring<AccessRecord>& ring = register_writes();
    static constexpr auto sets = [](const AccessRecord& r) { return bool(r.value & ~r.i_mask & 1 << IRQ_SIO); };
    static constexpr auto clears = [](const AccessRecord& r) { return bool(~r.value & r.i_mask & 1 << IRQ_SIO); };
    int set = 0, cleared = 0;
    for (u64 n = ring.oldest(); n < ring.total(); n++) {
        const AccessRecord& r = *ring.get(n);
        set += r.address == MASK && sets(r);
        cleared += r.address == MASK && clears(r);
    }
    reply.number("bit7_sets", set).number("bit7_clears", cleared);
    RingList how = ring_list(request, 64, 4096);
    how.count = "count";
    const bool only_cleared = request.flag("only_b7c") == 1;
    list_ring(
        reply, ring, how, [=](u64, const AccessRecord& r) { return r.address == MASK && (!only_cleared || clears(r)); },
        [](DebugReply& to, u64 n, const AccessRecord& r) {
            to.object().number("seq", i64(n)).hex("old", r.i_mask, 3).hex("new", r.value, 3);
            to.hex("func", r.function).hex("pc", r.pc).number("w", r.size).number("b7s", sets(r));
            to.number("b7c", clears(r)).number("exc", r.in_exception).close();
        });
}

static const DebugCommand s_commands[] = {{"irq_state", tell_state},
                                          {"irq_exc_stats", tell_deliveries},
                                          {"irqctx_ring", list_deliveries},
                                          {"imask_trace", list_masks}};
const DebugFamily INTERRUPT_COMMANDS = s_commands;
