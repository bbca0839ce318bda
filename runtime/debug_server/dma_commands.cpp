#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/dma/dma_debug.h"

static void tell_state(const DebugRequest&, DebugReply& reply) {
    reply.hex("dpcr", dma_get_dpcr()).hex("dicr", dma_get_dicr()).array("channels");
    for (int i = 0; i < 7; i++) {
        const DmaDebugChannel channel = dma_debug_channel(i);
        reply.object()
            .number("ch", i)
            .hex("madr", channel.madr)
            .hex("bcr", channel.bcr)
            .hex("chcr", channel.chcr);
        reply.number("active", channel.active).number("remaining_words", channel.words_left);
        reply.number("cycles_accum", channel.cycles).close();
    }
    const DmaListStats& lists = dma_debug_list_stats();
    reply.close().object("gpu_ot").number("starts", i64(lists.starts));
    reply.number("starts_dropped", i64(lists.starts_dropped)).number("completes", i64(lists.completes));
    reply.number("cancels", i64(lists.cancels))
        .number("nodes_last", lists.nodes_last)
        .number("nodes_max", lists.nodes_max);
    reply.number("words_last", lists.words_last).number("words_max", lists.words_max);
    reply.number("active", dma_gpu_linked_list_active()).close();
    reply.object("gpu_ot_chcr").number("reads_in_walk", i64(lists.polls));
}

enum { EVERY_CHANNEL = -1, DISC_CHANNEL = 3 };
template <int CHANNEL> static void list_trace(const DebugRequest& request, DebugReply& reply) {
    Ring<DmaTraceEntry>& ring = dma_debug_rings().trace;
    list_latest(reply, ring, request.number("count", 256, 1, 16384), [&](u64 n, const DmaTraceEntry& e) {
        if (CHANNEL != EVERY_CHANNEL && CHANNEL != e.channel) return false;
        reply.object().number("seq", i64(n)).number("cycle", i64(e.cycle));
        reply.text("kind", e.kind == 'S'   ? "start"
                           : e.kind == 'W' ? "write"
                                           : "complete")
            .number("ch", e.channel);
        reply.number("words", e.words)
            .hex("madr", e.madr)
            .hex("bcr", e.bcr)
            .hex("chcr", e.chcr)
            .hex("dpcr", e.dpcr);
        reply.hex("dicr_before", e.dicr_before).hex("dicr_after", e.dicr_after).hex("i_stat", e.i_stat);
        reply.hex("pc", e.store_pc).close();
        return true;
    });
}

static void clear_trace(const DebugRequest&, DebugReply&) { empty_ring(dma_debug_rings().trace); }

// --- Blocks from the disc -------------------------------------------------------------------------------------------

static void list_disc_loads(const DebugRequest& request, DebugReply& reply) {
    const DebugRange lbas = {request.number("lba_lo", -1), request.number("lba_hi", -1)};
    int most = request.number("max_entries", 65536);
    list_latest(reply, dma_debug_rings().disc_loads, request.number("tail", 256, 0, 65536),
                [&](u64, const DmaDiscLoad& load) {
                    if (!lbas.holds(load.lba) || most-- <= 0) return false;
                    reply.object()
                        .number("lba", load.lba)
                        .hex("dest", load.address)
                        .number("size", load.length)
                        .close();
                    return true;
                });
}

// --- The processor standing still for drawing lists -------------------------------------------------------------------

static void tell_holds(const DebugRequest&, DebugReply& reply) {
    const DmaHoldTotals& all = dma_debug_rings().hold_totals;
    const DmaHoldTotals& exceptions = dma_debug_rings().exception_hold_totals;
    reply.number("frame", i64(interrupts_vblank_count())).number("count", i64(all.count));
    reply.number("held_cycles", i64(all.held_cycles)).number("host_us", i64(all.host_microseconds));
    reply.number("words", i64(all.words))
        .number("steps", i64(all.steps))
        .number("exc_count", i64(exceptions.count));
    reply.number("exc_held_cycles", i64(exceptions.held_cycles));
    reply.number("exc_host_us", i64(exceptions.host_microseconds));
}

static void list_holds(const DebugRequest& request, DebugReply& reply) {
    list_latest(
        reply, dma_debug_rings().holds, request.number("count", 256, 1, 4096),
        [&](u64 n, const DmaHold& hold) {
            reply.object()
                .number("seq", i64(n))
                .number("cycle", i64(hold.cycle))
                .number("held_cycles", hold.held_cycles);
            reply.number("words", hold.words)
                .number("steps", hold.steps)
                .number("host_us", hold.host_microseconds);
            reply.hex("kick_pc", hold.store_pc).hex("madr", hold.madr).number("in_exc", hold.in_exception);
            reply.number("still_active", hold.still_active).close();
            return true;
        });
}

static const DebugCommand s_commands[] = {
    {"dma_state", tell_state},
    {"dma_trace_dump", list_trace<EVERY_CHANNEL>},
    {"dma_trace_clear", clear_trace},
    {"dma_cdrom_history", list_trace<DISC_CHANNEL>},
    {"cd_read_log", list_disc_loads},
    {"dma_hold_stats", tell_holds},
    {"dma_hold_ring", list_holds},
};
const DebugFamily DMA_COMMANDS = s_commands;
