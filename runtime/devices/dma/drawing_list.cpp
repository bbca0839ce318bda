// Sends lists of drawing packets to the GPU by DMA. The processor is stalled until such a list is finished.
#include "platform/clock.h"
#include "runtime/core/cycle_windows.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/dma/dma_local.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gpu/timeline.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"

#include <algorithm>

namespace {

// Set while the processor is stalled. The list is then walked ahead to the next event of another device, and guest time
// advances by the cycles that this took.
bool s_holding;
u32 s_ahead;  // cycles by which the walk is ahead of guest time
bool s_ended; // set if the walk has reached the list's end, but guest time hasn't yet

bool busy() { return g_dma.list.active || s_ended; }

// Returns the cycles since the start of the list. Returns 0 if a savestate from an earlier time has been loaded since.
u64 cycles_taken() { return psx_cycle_count - std::min(psx_cycle_count, g_dma_list_stats.begun); }

void finish() {
    const DmaGpuLinkedList& list = g_dma.list;
    g_dma.channels[GPU].madr = list.failed ? list.node_addr : 0xFFFFFF;
    g_dma_list_stats.completes++;
    g_dma_list_stats.nodes_last = list.nodes;
    g_dma_list_stats.words_last = list.words;
    g_dma_list_stats.nodes_max = std::max(g_dma_list_stats.nodes_max, list.nodes);
    g_dma_list_stats.words_max = std::max(g_dma_list_stats.words_max, list.words);
    g_dma_list_stats.cycles_last = cycles_taken();
    g_dma_list_stats.cycles_max = std::max(g_dma_list_stats.cycles_max, g_dma_list_stats.cycles_last);
    gpu_timeline_note(GPU_TIMELINE_LL_END, i32(list.nodes), i32(list.words));
    dma_complete(GPU);
}

const DmaGpuLlOps OPS = {
    .map_addr = [](void*, u32 address) { return psx_mod_gpu_dma_resolve_address(address); },
    .read_word = [](void*, u32 address) { return address <= g_psx_ram_mask ? dma_read_ram(address) : psx_read_word(address); },
    .on_header =
        [](void*, u32 address, u32 header) {
            if (g_ws_on) gpu_ws_validate_linked_list_header(address, header);
        },
    .begin_packet =
        [](void*, u32 address, u32 words) {
            if (g_ws_on && words) gpu_ws_validate_linked_list_node(address, words);
            return 1;
        },
    .on_word =
        [](void*, u32 address, u32 word) {
            gpu_set_gp0_source(address);
            gpu_write_gp0(word);
        },
    .on_done =
        [](void*, int) {
            if (s_holding)
                s_ended = true;
            else
                finish();
        },
    .on_words =
        [](void*, u32 address, u32 count) {
            const u32 end = address + 4 * count;
            // The words are in mods' memory, or extend past the end of RAM.
            if (end < address || end > g_psx_ram_mask + 1) return 0;
            gpu_write_gp0_words(g_psx_ram + address, address, count);
            return 1;
        },
};

void walk(u32 cycles) {
    g_dma_exec_depth++;
    dma_gpu_ll_advance(&g_dma.list, cycles, &OPS, nullptr);
    g_dma_exec_depth--;
}

// Walks the list and returns the cycles that this took. Every header and every payload word takes one cycle, and so does
// noticing that a list is endless.
u32 walk_ahead(u32 cycles) {
    const u32 before = g_dma.list.words;
    walk(cycles);
    return g_dma.list.words - before + g_dma.list.failed;
}

struct HoldStart {
    u64 cycle, host_ns;
    u32 words, nodes, madr;
};
HoldStart begin_hold() {
    return {psx_cycle_count, dma_debug_rings().holds.armed() ? monotonic_ns() : 0, g_dma.list.words, g_dma.list.nodes,
            g_dma.channels[GPU].madr};
}

void record_hold(const HoldStart& start, u32 steps) {
    DmaDebugRings& rings = dma_debug_rings();
    if (!rings.holds.armed()) return;
    DmaHold hold{};
    hold.cycle = start.cycle;
    hold.frame = u32(interrupts_vblank_count());
    hold.held_cycles = u32(psx_cycle_count - start.cycle);
    hold.words = g_dma.list.words - start.words;
    hold.nodes = g_dma.list.nodes - start.nodes;
    hold.steps = steps;
    hold.host_microseconds = u32((monotonic_ns() - start.host_ns) / 1000);
    hold.madr = start.madr;
    hold.store_pc = g_debug_last_store_pc;
    hold.in_exception = psx_get_in_exception() != 0;
    hold.still_active = busy();
    rings.holds.push(hold);
    rings.hold_totals.add(hold);
    if (hold.in_exception) rings.exception_hold_totals.add(hold);
}

} // namespace

bool dma_gpu_linked_list_active() { return busy(); }

void dma_list_start() {
    g_dma_list_stats.starts++;
    if (busy()) {
        g_dma_list_stats.starts_dropped++;
        return;
    }
    s_ahead = 0;
    g_dma_list_stats.begun = psx_cycle_count;
    g_dma_list_stats.polls_before = g_dma_list_stats.polls;
    g_dma_list_stats.store_pc = g_debug_last_store_pc;
    const u32 address = psx_mod_gpu_dma_resolve_address(g_dma.channels[GPU].madr);
    dma_gpu_ll_start(&g_dma.list, address, DMA_MOST_NODES);
    gpu_timeline_note(GPU_TIMELINE_LL_START, i32(address), 0);
    if (g_ws_on) gpu_ws_prepass_linked_list(address);
}

void dma_list_cancel() {
    DmaListStats& stats = g_dma_list_stats;
    if (busy())
        stats.canceled[stats.cancels++ % stats.CANCELS] = {g_debug_last_store_pc, g_dma.channels[GPU].chcr,
                                                           g_dma.list.nodes,      g_dma.list.words,
                                                           cycles_taken(),        stats.polls - stats.polls_before};
    dma_gpu_ll_cancel(&g_dma.list);
    s_ahead = 0;
    s_holding = s_ended = false;
}

void dma_list_advance(u32 cycles) {
    if (!busy() || !dma_may_run(GPU)) return;
    const u32 covered = std::min(cycles, s_ahead);
    s_ahead -= covered;
    if (s_ahead) return;
    if (s_ended) {
        s_ended = false;
        finish();
    } else {
        walk(cycles - covered);
    }
}

u32 dma_list_cycles_to_event() {
    if (s_holding || !dma_may_run(GPU)) return ~0u;
    return dma_gpu_ll_cycles_to_event(&g_dma.list);
}

void dma_list_hold_processor() {
    if (!busy() || !dma_may_run(GPU) || psx_in_device_service) return;
    if (g_psx_guest_time_frozen) return walk(~0u); // no guest time passes, so the list can't be paced
    const HoldStart start = begin_hold();
    u32 steps = 0;
    s_holding = true;
    psx_devices_changed();
    psx_devices_service_to_now(); // finds the other devices' next event
    while (busy() && dma_may_run(GPU)) {
        const u64 now = g_psx_devices_synced_cycle, event = g_psx_next_device_event;
        const u32 free = g_dma_exact_stepping || event <= now ? 1 : u32(event - now);
        s_ahead = walk_ahead(free);
        if (s_ahead == 0) break;
        psx_cycle_count = std::max(psx_cycle_count, now + s_ahead);
        psx_devices_service_to_now();
        steps++;
    }
    s_holding = false;
    record_hold(start, steps);
}
