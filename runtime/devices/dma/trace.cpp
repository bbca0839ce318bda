// Records what the DMA controller does, for reports and debuggers.
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/devices/cdrom/cdrom_debug.h"
#include "runtime/devices/dma/dma_local.h"

#include <algorithm>

DmaListStats g_dma_list_stats;

static DmaDebugRings s_rings;

// One title streams data through the top of RAM. Transfers to this range aren't recorded as loads.
enum : u32 { STREAMING_FROM = 0x1C0000, STREAMING_TO = 0x1FFFFF };

DmaDebugRings& dma_debug_rings() { return s_rings; }
const DmaListStats& dma_debug_list_stats() { return g_dma_list_stats; }

bool dma_debug_arm(bool on) {
    if (!on) {
        s_rings.trace.disarm();
        s_rings.disc_loads.disarm();
        s_rings.disc_transfers.disarm();
        s_rings.holds.disarm();
        return true;
    }
    s_rings.hold_totals = s_rings.exception_hold_totals = {};
    return s_rings.trace.arm(16384) && s_rings.disc_loads.arm(65536) && s_rings.disc_transfers.arm(8192) &&
           s_rings.holds.arm(4096);
}

void dma_trace(char kind, int ch, u32 words, u32 dicr_before, u32 i_stat_before) {
    if (!s_rings.trace.armed()) return;
    const DmaChannel c = ch < 0 ? DmaChannel{} : g_dma.channels[ch];
    s_rings.trace.push({psx_cycle_count, u32(interrupts_vblank_count()), kind, i8(ch), words, c.madr, c.bcr, c.chcr, g_dma.dpcr,
                        dicr_before, dma_get_dicr(), i_stat_before, i_stat, g_guest_place.function, g_debug_last_store_pc});
}

static DmaDiscTransfer::Moment now() {
    const CdromDebugState cd = cdrom_debug_snapshot();
    return {u32(interrupts_vblank_count()), dma_get_dicr(), i_stat, cd.sector_position, cd.sector_available};
}

void dma_trace_disc_start(u32 words) {
    if (!s_rings.disc_transfers.armed()) return;
    const DmaChannel& c = g_dma.channels[CDROM];
    const CdromDebugState cd = cdrom_debug_snapshot();
    DmaDiscTransfer t = {};
    t.start = t.end = now();
    t.address = t.final_address = dma_first_address(c);
    t.step = c.step();
    t.words = words;
    t.bcr = c.bcr;
    t.chcr = c.chcr;
    t.dpcr = g_dma.dpcr;
    t.function = g_guest_place.function;
    t.store_pc = g_debug_last_store_pc;
    t.lba = cd.last_lba;
    t.sector_size = cd.sector_size;
    t.mode = cd.mode;
    s_rings.disc_transfers.push(t);
}

void dma_trace_disc_end(const DmaPacedTransfer& done) {
    Ring<DmaDiscTransfer>& ring = s_rings.disc_transfers;
    if (!ring.armed() || !ring.total()) return;
    DmaDiscTransfer& t = *ring.get(ring.total() - 1);
    t.end = now();
    t.completed = done.remaining == 0;
    t.moved = done.total - done.remaining;
    t.final_address = dma_next_address(t.address, t.moved * t.step);
    t.kept = std::min<u32>(t.moved, DmaDiscTransfer::WORDS);
    for (u32 i = 0; i < t.kept; i++) {
        t.first[i] = dma_read_ram(dma_next_address(t.address, i * t.step));
        t.last[i] = dma_read_ram(dma_next_address(t.address, (t.moved - t.kept + i) * t.step));
    }
}

void dma_note_disc_load(i32 lba, u32 address, u32 length) {
    if (lba < 0 || (address >= STREAMING_FROM && address <= STREAMING_TO)) return;
    s_rings.disc_loads.push({lba, address, length});
}

DmaDebugChannel dma_debug_channel(int ch) {
    const DmaChannel& c = g_dma.channels[ch];
    DmaDebugChannel out = {c.madr, c.bcr, c.chcr, false, 0, 0};
    if (ch <= CDROM && g_dma.paced[ch].active) {
        out.active = true;
        out.words_left = g_dma.paced[ch].remaining;
        out.cycles = g_dma.paced[ch].credit;
    } else if (ch == GPU && dma_gpu_linked_list_active()) {
        out.active = true;
        out.words_left = g_dma.list.node_words - g_dma.list.word_index;
        out.cycles = g_dma.list.wait;
    } else if (g_dma.countdown[ch].active) {
        out.active = true;
        out.cycles = g_dma.countdown[ch].cycles;
    }
    return out;
}
