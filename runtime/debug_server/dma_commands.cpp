// Debug commands for the DMA channels: their state, and what they transferred.
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/dma/dma_debug.h"

static void add_lists(DebugReply& reply) {
    const DmaListStats& lists = dma_debug_list_stats();
    reply.object("gpu_ot").number("starts", i64(lists.starts));
    reply.number("starts_dropped", i64(lists.starts_dropped)).number("completes", i64(lists.completes));
    reply.number("cancels", i64(lists.cancels)).number("nodes_last", lists.nodes_last);
    reply.number("nodes_max", lists.nodes_max).number("words_last", lists.words_last);
    reply.number("words_max", lists.words_max).number("cycles_last", i64(lists.cycles_last));
    reply.number("cycles_max", i64(lists.cycles_max)).number("active", dma_gpu_linked_list_active()).close();
    reply.object("gpu_ot_chcr").number("reads_total", i64(lists.reads));
    reply.number("reads_in_walk", i64(lists.polls)).number("cancel_ring_count", i64(lists.cancels));
    reply.hex("initiator_pc", lists.store_pc).close();
    const RingView canceled = {lists.cancels, lists.CANCELS, [&](u64 n) { return &lists.canceled[n % lists.CANCELS]; }};
    add_entries(reply, canceled, {DmaListStats::CANCELS, LATEST_ONES, "gpu_ot_cancels"}, EVERY_ENTRY,
                [](DebugReply& to, u64, const DmaListCancel& c) {
                    to.object().hex("pc", c.store_pc).hex("chcr", c.chcr).number("nodes", c.nodes);
                    to.number("words", c.words).number("cycles", i64(c.cycles)).number("polls", i64(c.polls));
                    to.close();
                });
}

static void tell_state(const DebugRequest&, DebugReply& reply) {
    reply.hex("dpcr", dma_get_dpcr()).hex("dicr", dma_get_dicr()).array("channels");
    for (int i = 0; i < 7; i++) {
        const DmaDebugChannel c = dma_debug_channel(i);
        reply.object().number("ch", i).hex("madr", c.madr).hex("bcr", c.bcr).hex("chcr", c.chcr);
        reply.number("active", c.active).number("remaining_words", c.words_left);
        reply.number("cycles_accum", c.cycles).close();
    }
    reply.close();
    add_lists(reply);
}

static const char* name_of_event(char kind) { return kind == 'S' ? "start" : kind == 'W' ? "write" : "complete"; }

static void list_trace(const DebugRequest& request, DebugReply& reply) {
    list_ring(reply, dma_debug_rings().trace, ring_list(request, 256, 16384), EVERY_ENTRY,
              [](DebugReply& to, u64 n, const DmaTraceEntry& e) {
                  to.object().number("seq", i64(n)).number("cycle", i64(e.cycle)).number("frame", e.frame);
                  to.text("kind", name_of_event(e.kind)).number("ch", e.channel).number("words", e.words);
                  to.hex("madr", e.madr).hex("bcr", e.bcr).hex("chcr", e.chcr).hex("dpcr", e.dpcr);
                  to.hex("dicr_before", e.dicr_before).hex("dicr_after", e.dicr_after);
                  to.hex("i_stat_before", e.i_stat_before).hex("i_stat_after", e.i_stat_after);
                  to.hex("func", e.function).hex("pc", e.store_pc).close();
              });
}

static void clear_trace(const DebugRequest&, DebugReply&) { empty_ring(dma_debug_rings().trace); }

// --- From the disc ---

static void show_disc_transfer(DebugReply& reply, u64 n, const DmaDiscTransfer& t) {
    reply.object().number("seq", i64(n)).number("frame_start", t.start.frame);
    reply.number("frame_end", t.end.frame).hex("start_addr", t.address).hex("final_addr", t.final_address);
    reply.number("requested_words", t.words).number("moved_words", t.moved).hex("bcr", t.bcr);
    reply.hex("chcr", t.chcr).hex("dpcr", t.dpcr).hex("dicr_start", t.start.dicr).hex("dicr_end", t.end.dicr);
    reply.hex("i_stat_start", t.start.i_stat).hex("i_stat_end", t.end.i_stat).hex("func", t.function);
    reply.hex("pc", t.store_pc).number("lba", t.lba).number("sector_size", t.sector_size);
    reply.number("sector_read_pos_start", t.start.sector_position);
    reply.number("sector_read_pos_end", t.end.sector_position).hex("mode", t.mode, 2);
    reply.number("sector_available_start", t.start.sector_available);
    reply.number("sector_available_end", t.end.sector_available).number("completed", t.completed);
    for (const auto& [key, words] : {std::pair("first_words", t.first), std::pair("last_words", t.last)}) {
        reply.array(key);
        for (u32 i = 0; i < t.kept; i++) reply.hex(nullptr, words[i]);
        reply.close();
    }
    reply.close();
}

static void list_disc_transfers(const DebugRequest& request, DebugReply& reply) {
    const DebugRange frames = frames_wanted(request);
    const RingOrder order = request.flag("newest") == 1 ? LATEST_ONES : FIRST_ONES;
    list_ring(
        reply, dma_debug_rings().disc_transfers, {request.number("count", 256, 1, 8192), order},
        [=](u64, const DmaDiscTransfer& t) { return frames.holds(t.start.frame); }, show_disc_transfer);
}

static void list_disc_loads(const DebugRequest& request, DebugReply& reply) {
    const DebugRange lbas = {request.number("lba_lo", -1), request.number("lba_hi", -1)};
    const int most = std::min(request.number("tail", 256, 0, 65536), request.number("max_entries", 65536, 0, 65536));
    list_ring(
        reply, dma_debug_rings().disc_loads, {most, LATEST_ONES, "entries", "count"},
        [=](u64, const DmaDiscLoad& load) { return lbas.holds(load.lba); },
        [](DebugReply& to, u64, const DmaDiscLoad& load) {
            to.object().number("lba", load.lba).hex("dest", load.address).number("size", load.length).close();
        });
}

// --- The processor stalled by drawing lists ---

static void tell_holds(const DebugRequest&, DebugReply& reply) {
    const DmaHoldTotals &all = dma_debug_rings().hold_totals, &exceptions = dma_debug_rings().exception_hold_totals;
    reply.number("frame", i64(interrupts_vblank_count())).number("count", i64(all.count));
    reply.number("held_cycles", i64(all.held_cycles)).number("host_us", i64(all.host_microseconds));
    reply.number("words", i64(all.words)).number("steps", i64(all.steps));
    reply.number("exc_count", i64(exceptions.count)).number("exc_held_cycles", i64(exceptions.held_cycles));
    reply.number("exc_host_us", i64(exceptions.host_microseconds));
}

static void list_holds(const DebugRequest& request, DebugReply& reply) {
    const DebugRange frames = frames_wanted(request);
    list_ring(
        reply, dma_debug_rings().holds, ring_list(request, 256, 4096),
        [=](u64, const DmaHold& hold) { return frames.holds(hold.frame); },
        [](DebugReply& to, u64 n, const DmaHold& hold) {
            to.object().number("seq", i64(n)).number("cycle", i64(hold.cycle)).number("frame", hold.frame);
            to.number("held_cycles", hold.held_cycles).number("words", hold.words);
            to.number("steps", hold.steps).number("host_us", hold.host_microseconds);
            to.hex("kick_pc", hold.store_pc).hex("madr", hold.madr).number("in_exc", hold.in_exception);
            to.number("still_active", hold.still_active).close();
        });
}

static const DebugCommand s_commands[] = {{"dma_state", tell_state},        {"dma_trace_dump", list_trace},
                                          {"dma_trace_clear", clear_trace}, {"dma_cdrom_history", list_disc_transfers},
                                          {"cd_read_log", list_disc_loads}, {"dma_hold_stats", tell_holds},
                                          {"dma_hold_ring", list_holds}};
const DebugFamily DMA_COMMANDS = s_commands;
