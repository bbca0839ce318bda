// DMA controller: records for reports and debuggers.
#include "runtime/core/cycles.h"
#include "runtime/devices/dma/dma_local.h"

DmaListStats g_dma_list_stats;

static DmaDebugRings s_rings;

// A title streams through the top of RAM; what passes there is no load worth noting.
enum : u32 { STREAMING_FROM = 0x1C0000, STREAMING_TO = 0x1FFFFF };

DmaDebugRings& dma_debug_rings() { return s_rings; }
const DmaListStats& dma_debug_list_stats() { return g_dma_list_stats; }

bool dma_debug_arm(bool on) {
    if (!on) {
        s_rings.trace.disarm();
        s_rings.disc_loads.disarm();
        s_rings.holds.disarm();
        return true;
    }
    s_rings.hold_totals = s_rings.exception_hold_totals = {};
    return s_rings.trace.arm(16384) && s_rings.disc_loads.arm(65536) && s_rings.holds.arm(4096);
}

void dma_trace(char kind, int ch, u32 words, u32 dicr_before) {
    if (!s_rings.trace.armed()) return;
    const DmaChannel c = ch < 0 ? DmaChannel{} : g_dma.channels[ch];
    s_rings.trace.push({psx_cycle_count, kind, i8(ch), words, c.madr, c.bcr, c.chcr, g_dma.dpcr, dicr_before,
                        dma_get_dicr(), i_stat, g_debug_last_store_pc});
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
