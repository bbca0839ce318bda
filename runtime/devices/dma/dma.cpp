// The DMA controller's registers, the start and completion of transfers, and interrupts.
#include "runtime/core/cycle_windows.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/traps.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/dma/dma_local.h"
#include "runtime/devices/mdec/mdec_debug.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/audio_trace.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/gpu/gpu.h"
#include "runtime/memory/code_tracking.h"

#include <algorithm>
#include <cstdio>

DmaState g_dma;
bool g_dma_exact_stepping;

namespace {

enum : u32 { CHANNEL_BASE = 0x1F801080, DPCR = 0x1F8010F0, DICR = 0x1F8010F4, CHANNEL_IRQ_LINE = 3 };
enum Dicr : u32 {
    DICR_STORED = 0x00FF807F,
    DICR_FORCE = 1 << 15,
    DICR_MASTER_ENABLE = 1 << 23,
    DICR_FLAGS = 0x7F000000,
    DICR_MASTER = 1u << 31, // computed when the register is read
};

constexpr u32 SPU_CYCLES_PER_WORD = 48;
constexpr u32 MOST_WORDS = 0x80000; // as many words as fit into standard RAM

// --- Interrupt register ---

u32 with_master(u32 dicr) {
    const bool on = dicr & DICR_FORCE || (dicr & DICR_MASTER_ENABLE && dicr & DICR_FLAGS);
    return on ? dicr | DICR_MASTER : dicr;
}

void write_dicr(u32 value, u32 mask) {
    const u32 lines = i_stat;
    const u32 before = with_master(g_dma.dicr);
    const u32 stored = mask & DICR_STORED;
    g_dma.dicr = (g_dma.dicr & ~stored) | (value & stored);
    g_dma.dicr &= ~(value & mask & DICR_FLAGS);
    const u32 after = with_master(g_dma.dicr);
    if (after & ~before & DICR_MASTER) psx_irq_raise(CHANNEL_IRQ_LINE, after >> 24 & 0x7F);
    dma_trace('W', -1, value, before, lines);
}

bool interrupt_enabled(int ch) { return g_dma.dicr & DICR_MASTER_ENABLE && g_dma.dicr >> (16 + ch) & 1; }

// --- Transfers whose words move at once ---

u32 or_else(u32 value, u32 for_zero) { return value ? value : for_zero; }

u32 word_count(int ch) {
    const DmaChannel& c = g_dma.channels[ch];
    const u32 size = c.bcr & 0xFFFF, blocks = c.bcr >> 16;
    if (ch == GPU && c.sync() == SYNC_BLOCKS) return size * blocks;
    const u32 per_block = ch == CDROM ? or_else(size, cdrom_dma_sector_word_count()) : or_else(size, 0x10000);
    return c.sync() == SYNC_BLOCKS && ch != OTC ? per_block * or_else(blocks, 1) : per_block;
}

void refuse_excessive_length(int ch, u32 words) {
    const DmaChannel& c = g_dma.channels[ch];
    if (words <= MOST_WORDS || (c.sync() != SYNC_BLOCKS && ch != CDROM)) return;
    char message[160];
    snprintf(message, sizeof message, "DMA ch%d insane transfer length 0x%X words (MADR=0x%08X BCR=0x%08X CHCR=0x%08X)", ch,
             words, c.madr, c.bcr, c.chcr);
    psx_fatal_halt(message, HALT_UNSUPPORTED);
}

// Calls move(address) for every word, and advances the channel's address.
template <typename Move> void for_each_word(DmaChannel& c, u32 words, Move move) {
    const u32 step = c.step();
    u32 address = dma_first_address(c);
    for (; words; words--) {
        move(address);
        address = dma_next_address(address, step);
    }
    c.madr = address;
}

void complete_after(int ch, u32 words, u32 cycles_per_word) {
    if (words == 0 || g_psx_guest_time_frozen) return dma_complete(ch);
    g_dma.countdown[ch] = {true, words, u32(std::min<u64>(u64(words) * cycles_per_word, 0xFFFFFFFF))};
}

// The start_ and clear_ functions return how many words they have moved.

u32 start_gpu(DmaChannel& c, u32 words) {
    if (c.from_ram() && c.sync() == SYNC_LIST) {
        dma_list_start();
        return 0;
    }
    const u32 first = dma_first_address(c);
    if (c.from_ram() && c.step() == 4 && words <= (g_psx_ram_size - first) / 4) {
        gpu_write_gp0_words(g_psx_ram + first, first, words);
        c.madr = dma_next_address(first, 4 * words);
    } else if (c.from_ram()) {
        for_each_word(c, words, [](u32 address) {
            gpu_set_gp0_source(address);
            gpu_write_gp0(dma_read_ram(address));
        });
    } else if (c.sync() == SYNC_BLOCKS) {
        for_each_word(c, words, [](u32 address) { dma_write_ram(address, gpu_read_gpuread()); });
    } else {
        words = 0; // the GPU sends nothing in the other modes
    }
    complete_after(GPU, words, 1);
    return words;
}

u32 start_spu(DmaChannel& c, u32 words) {
    const u32 start = c.madr;
    if (c.from_ram())
        for_each_word(c, words, [](u32 address) { spu_dma_write(dma_read_ram(address)); });
    else
        for_each_word(c, words, [](u32 address) { dma_write_ram(address, spu_dma_read()); });
    audio_trace_event(AUDIO_EVENT_SPU_DMA, i32(start), words);
    complete_after(SPU, words, SPU_CYCLES_PER_WORD);
    return words;
}

// Nothing is connected to this port. Words sent to it are lost, and words received from it are zeros.
u32 start_pio(DmaChannel& c, u32 words) {
    if (!c.from_ram())
        for_each_word(c, words, [](u32 address) { dma_write_ram(address, 0); });
    else
        c.madr = dma_next_address(dma_first_address(c), words * c.step());
    dma_complete(PIO);
    return words;
}

// Links every word to the one before it. This creates an empty drawing list that has an entry for every depth.
u32 clear_ordering_table(const DmaChannel& c, u32 words) {
    u32 address = dma_first_address(c);
    for (u32 left = words; left > 1; left--) {
        dma_write_ram(address, (address - 4) & 0xFFFFFF);
        address = dma_next_address(address, u32(-4));
    }
    dma_write_ram(address, 0xFFFFFF);
    dma_complete(OTC);
    return words;
}

// Returns how many words to transfer from the disc. Some programs ask for slightly more than a sector contains, such as 2340
// bytes of 2048. The transfer then ends with the sector.
u32 up_to_end_of_sector(u32 words) {
    const u32 left = cdrom_dma_run();
    return left && words > left && words - left < cdrom_dma_sector_word_count() ? left : words;
}

// --- Beginning and end ---

u32 start(int ch) {
    DmaChannel& c = g_dma.channels[ch];
    if (!dma_may_run(ch)) return 0;
    c.chcr &= ~CHCR_TRIGGER; // cleared by every start; no transfer waits for it to be set
    const u32 words = word_count(ch);
    dma_trace('S', ch, words, with_master(g_dma.dicr), i_stat);
    event_ring_record_aux(EVENT_DMA_KICK, u32(ch), words);
    if (ch <= MDEC_OUT) mdec_trace(ch == MDEC_OUT ? MDEC_DMA_OUT_START : MDEC_DMA_IN_START, words);
    refuse_excessive_length(ch, words);
    switch (ch) {
    case GPU: return start_gpu(c, words);
    case SPU: return start_spu(c, words);
    case PIO: return start_pio(c, words);
    case OTC: return clear_ordering_table(c, words);
    case CDROM: dma_paced_start(ch, up_to_end_of_sector(words)); return 0;
    default: dma_paced_start(ch, words); return 0; // the movie decoder, whose words move once it is ready
    }
}

// Words that move at once cost the guest no time. If a guest did nothing but move words, its frame would never end, and the
// player's window would hang. So after more words than any console could move in a frame, each word stalls the processor for a
// cycle.
struct {
    u64 frame;
    u32 words;
} s_moved;

void hold_processor_after_too_many(u32 words) {
    constexpr u32 MOST = 1 << 21; // words per frame, which has some 600,000 cycles
    if (g_psx_guest_time_frozen) return;
    if (s_moved.frame != interrupts_vblank_count()) s_moved = {interrupts_vblank_count(), 0};
    if (s_moved.words > MOST)
        psx_advance_cycles(words);
    else
        s_moved.words += words;
}

void cancel(int ch) {
    if (ch <= CDROM) g_dma.paced[ch] = {};
    if (ch == GPU) dma_list_cancel();
    g_dma.countdown[ch] = {};
}

void begin(int ch) {
    g_dma_exec_depth++;
    const u32 moved = start(ch);
    g_dma_exec_depth--;
    if (ch == GPU) dma_list_hold_processor();
    hold_processor_after_too_many(moved);
}

void write_chcr(int ch, u32 value, u32 mask) {
    u32& chcr = g_dma.channels[ch].chcr;
    chcr = (chcr & ~mask) | (value & mask);
    if (!(mask & CHCR_BUSY)) return;
    if (!(chcr & CHCR_BUSY)) return cancel(ch);
    begin(ch);
}

bool is_under_way(int ch) {
    return g_dma.countdown[ch].active || (ch <= CDROM && g_dma.paced[ch].active) || (ch == GPU && g_dma.list.active);
}

// Changes which channels are on. A transfer starts once both its start bit and its channel are on, in either order.
void write_dpcr(u32 value, u32 mask) {
    bool could_run[CHANNELS];
    for (int ch = 0; ch < CHANNELS; ch++) could_run[ch] = dma_may_run(ch);
    g_dma.dpcr = (g_dma.dpcr & ~mask) | (value & mask);
    for (int ch = 0; ch < CHANNELS; ch++)
        if (dma_may_run(ch) && !could_run[ch] && !is_under_way(ch)) begin(ch);
}

u32 cycles_to_completion(int ch) {
    u32 next = ~0u;
    if (g_dma.countdown[ch].active) next = g_dma.countdown[ch].cycles;
    if (ch <= CDROM && g_dma.paced[ch].active) {
        const DmaPacedTransfer& t = g_dma.paced[ch];
        next = std::min(next, t.remaining - std::min(t.remaining, t.credit));
    }
    if (ch == GPU) next = std::min(next, dma_gpu_ll_cycles_to_event(&g_dma.list));
    return next;
}

template <typename Counts> u32 next_completion(u32 i_mask, Counts counts) {
    u32 next = ~0u;
    if (!(i_mask >> CHANNEL_IRQ_LINE & 1)) return next;
    for (int ch = 0; ch < CHANNELS; ch++)
        if (counts(ch)) next = std::min(next, cycles_to_completion(ch));
    return next;
}

} // namespace

void dma_init() {
    dma_list_cancel();
    s_moved = {};
    g_dma = {};
    g_dma.dpcr = 0x07654321;
    g_dma_exec_depth = 0;
}

void dma_set_exact_stepping(bool on) { g_dma_exact_stepping = on; }

// --- Registers ---

u32 dma_get_dpcr() { return g_dma.dpcr; }
u32 dma_get_dicr() { return with_master(g_dma.dicr); }

u32 dma_read(u32 address) {
    if (address == DPCR) return dma_get_dpcr();
    if (address == DICR) return dma_get_dicr();
    const u32 ch = (address - CHANNEL_BASE) / 16;
    if (ch >= CHANNELS) {
        g_io_openbus_reads++;
        return 0;
    }
    const DmaChannel& c = g_dma.channels[ch];
    switch (address & 12) {
    case 0: return c.madr;
    case 4: return c.bcr;
    case 8:
        g_dma_list_stats.reads += ch == GPU;
        g_dma_list_stats.polls += ch == GPU && g_dma.list.active;
        return c.chcr;
    }
    return 0;
}

void dma_write_masked(u32 address, u32 value, u32 mask) {
    const auto merge = [&](u32& reg) { reg = (reg & ~mask) | (value & mask); };
    if (address == DPCR) return write_dpcr(value, mask);
    if (address == DICR) return write_dicr(value, mask);
    const u32 ch = (address - CHANNEL_BASE) / 16;
    if (ch >= CHANNELS) {
        g_io_openbus_writes++;
        return;
    }
    switch (address & 12) {
    case 0: return merge(g_dma.channels[ch].madr);
    case 4: return merge(g_dma.channels[ch].bcr);
    case 8: return write_chcr(int(ch), value, mask);
    }
}

// --- Guest time ---

void dma_complete(int ch) {
    g_dma.channels[ch].chcr &= ~(CHCR_BUSY | CHCR_TRIGGER);
    const u32 before = with_master(g_dma.dicr), lines = i_stat;
    if (interrupt_enabled(ch)) {
        g_dma.dicr |= 1u << (24 + ch);
        if (!(before & DICR_MASTER)) psx_irq_raise(CHANNEL_IRQ_LINE, g_dma.dicr >> 24);
    }
    dma_trace('C', ch, 0, before, lines);
    event_ring_record(EVENT_DMA_DONE, u32(ch));
    if (ch <= MDEC_OUT) mdec_trace(ch == MDEC_OUT ? MDEC_DMA_OUT_END : MDEC_DMA_IN_END, 0);
}

void dma_advance(u32 cycles) {
    if (cycles == 0) return;
    g_dma_exec_depth++;
    dma_paced_advance(MDEC_IN, cycles);
    dma_paced_advance(MDEC_OUT, cycles);
    dma_list_advance(cycles);
    dma_paced_advance(CDROM, cycles);
    for (int ch = 0; ch < CHANNELS; ch++) {
        DmaCountdown& countdown = g_dma.countdown[ch];
        if (!countdown.active) continue;
        if (countdown.cycles > cycles) {
            countdown.cycles -= cycles;
        } else {
            countdown = {};
            dma_complete(ch);
        }
    }
    g_dma_exec_depth--;
}

u32 dma_cycles_to_internal_event() {
    u32 next = dma_list_cycles_to_event();
    for (int ch : {MDEC_IN, MDEC_OUT, CDROM}) next = std::min(next, dma_paced_cycles_to_event(ch));
    for (const DmaCountdown& countdown : g_dma.countdown)
        if (countdown.active) next = std::min(next, countdown.cycles);
    return next;
}

u32 dma_cycles_to_irq(u32 i_mask) {
    return next_completion(i_mask, [](int) { return true; });
}
u32 dma_cycles_to_deliverable_irq(u32 i_mask) { return next_completion(i_mask, interrupt_enabled); }

// --- For other devices ---

bool dma_cdrom_transfer_active() {
    return g_dma.paced[CDROM].active && dma_may_run(CDROM) && !g_dma.channels[CDROM].from_ram();
}

bool dma_transfer_in_progress() {
    return g_dma.paced[MDEC_IN].active || g_dma.paced[MDEC_OUT].active || g_dma.paced[CDROM].active;
}

bool dma_host_cdrom_write(u32 address, const u8* bytes, u32 length, i32 lba) {
    if ((address | length) & 3 || (length && !bytes)) return false;
    address &= g_psx_ram_mask;
    if (length > g_psx_ram_size - address) return false;
    if (length == 0) return true;
    g_dma_exec_depth++;
    for (u32 i = 0; i < length; i += 4) {
        u32 word;
        memcpy(&word, bytes + i, 4);
        dma_write_ram(address + i, word);
    }
    g_dma_exec_depth--;
    dirty_ram_mark_executable_range(address, length);
    dma_note_disc_load(lba, address, length);
    return true;
}
