// DMA transfers whose words wait for the device, which is the movie decoder or the disc drive.
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/dma/dma_local.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/memory/code_tracking.h"

#include <algorithm>
#include <iterator>

namespace {

// Returns how many words can be accessed in one piece. After the end of RAM, addresses continue at 0.
u32 words_to_end_of_ram(u32 address) { return (g_psx_ram_size - address) / 4; }

void feed_mdec(DmaChannel& c, u32 words) {
    u32 address = dma_first_address(c);
    while (words) {
        const bool forward = c.step() == 4;
        const u32 run = forward ? std::min(words, words_to_end_of_ram(address)) : 1;
        mdec_dma_write_words(g_psx_ram + address, run);
        address = dma_next_address(address, run * c.step());
        words -= run;
    }
    c.madr = address;
}

void drain(DmaChannel& c, u32 words, void (*read)(u32* to, u32 count)) {
    u32 address = dma_first_address(c);
    while (words) {
        u32 chunk[256];
        const u32 count = std::min<u32>(words, std::size(chunk));
        read(chunk, count);
        for (u32 i = 0; i < count; i++) {
            dma_write_ram(address, chunk[i]);
            address = dma_next_address(address, c.step());
        }
        words -= count;
    }
    c.madr = address;
}

void drain_mdec(DmaChannel& c, u32 words) {
    drain(c, words, [](u32* to, u32 count) { mdec_dma_read_words(reinterpret_cast<u8*>(to), count); });
}

// Writes words from the disc drive to RAM, and marks them as possible code.
void drain_cdrom(DmaChannel& c, u32 words) {
    const u32 first = dma_first_address(c);
    drain(c, words, [](u32* to, u32 count) {
        for (; count; count--) *to++ = cdrom_dma_read();
    });
    if (c.step() != 4) {
        for (u32 i = 0, at = first; i < words; i++, at = dma_next_address(at, c.step())) dirty_ram_mark_executable_range(at, 4);
        return;
    }
    const u32 run = std::min(words, words_to_end_of_ram(first));
    dirty_ram_mark_executable_range(first, 4 * run);
    dirty_ram_mark_executable_range(0, 4 * (words - run));
}

struct Port {
    bool from_ram; // true if the device only takes words from RAM, false if it only delivers them
    u32 cycles_per_word;
    u32 (*ready)(); // returns how many words can move before calling this again
    void (*move)(DmaChannel& c, u32 words);
};
const Port PORTS[] = {
    {true, 1, mdec_dma_write_run, feed_mdec},
    {false, 14, mdec_dma_read_run, drain_mdec},
    {},
    {false, 1, cdrom_dma_run, drain_cdrom},
};

void finish(int ch) {
    const DmaPacedTransfer done = g_dma.paced[ch];
    const DmaChannel& c = g_dma.channels[ch];
    g_dma.paced[ch] = {};
    g_dma.countdown[ch] = {};
    if (ch == CDROM && c.step() == 4)
        dma_note_disc_load(cdrom_get_setloc_lba(), done.start, 4 * std::min(done.total, words_to_end_of_ram(done.start)));
    dma_complete(ch);
    if (ch == CDROM) dma_trace_disc_end(done);
}

} // namespace

void dma_paced_start(int ch, u32 words) {
    DmaChannel& c = g_dma.channels[ch];
    if (ch == CDROM && c.from_ram()) { // discs can't be written
        c.chcr &= ~CHCR_BUSY;
        return;
    }
    if (g_dma.paced[ch].active) return;
    g_dma.paced[ch] = {true, words, words, 0, dma_first_address(c)};
    if (ch == CDROM) dma_trace_disc_start(words);
    if (words == 0) finish(ch);
}

void dma_paced_advance(int ch, u32 cycles) {
    DmaPacedTransfer& t = g_dma.paced[ch];
    if (!t.active || !dma_may_run(ch)) return;
    const Port& port = PORTS[ch];
    DmaChannel& c = g_dma.channels[ch];
    if (c.from_ram() != port.from_ram) {
        if (ch != CDROM) finish(ch);
        return;
    }
    u32 ready = port.ready();
    if (ready == 0) return; // time spent waiting for the device earns no credit

    t.credit += std::min(cycles, ~t.credit);
    while (ready) {
        const u32 words = std::min({t.credit / port.cycles_per_word, t.remaining, ready});
        if (words == 0) break;
        port.move(c, words);
        t.credit -= words * port.cycles_per_word;
        t.remaining -= words;
        ready = port.ready();
    }
    if (t.remaining == 0) finish(ch);
}

u32 dma_paced_cycles_to_event(int ch) {
    const DmaPacedTransfer& t = g_dma.paced[ch];
    if (!t.active || !dma_may_run(ch)) return ~0u;
    const Port& port = PORTS[ch];
    if (g_dma.channels[ch].from_ram() != port.from_ram) return ch == CDROM ? ~0u : 1;
    u32 words = std::min(t.remaining, port.ready());
    if (words == 0) return ~0u;
    if (g_dma_exact_stepping) words = 1;
    const u32 cycles = words * port.cycles_per_word;
    return cycles > t.credit ? cycles - t.credit : 1;
}
