// The state of the DMA controller's channels, and the functions that its files share.
#pragma once

#include "runtime/devices/dma/dma.h"
#include "runtime/devices/dma/dma_debug.h"
#include "runtime/gpu/dma_list.h"
#include "runtime/memory/memory.h"

#include <cstring>

enum DmaChannelNumber { MDEC_IN, MDEC_OUT, GPU, CDROM, SPU, PIO, OTC, CHANNELS };

enum Chcr : u32 {
    CHCR_FROM_RAM = 1 << 0,
    CHCR_BACKWARD = 1 << 1,
    CHCR_BUSY = 1 << 24,
    CHCR_TRIGGER = 1 << 28,
};
enum Sync { SYNC_MANUAL, SYNC_BLOCKS, SYNC_LIST }; // a value of 3 works like SYNC_MANUAL

struct DmaChannel {
    u32 madr, bcr, chcr;

    u32 sync() const { return chcr >> 9 & 3; }
    bool from_ram() const { return chcr & CHCR_FROM_RAM; }
    u32 step() const { return chcr & CHCR_BACKWARD ? u32(-4) : 4; }
};

// A transfer whose words wait for the device and for guest time.
struct DmaPacedTransfer {
    bool active;
    u32 total, remaining; // in words
    u32 credit;           // guest cycles not yet spent on words
    u32 start;            // address of the first word
};

// A transfer whose words moved at its start; the guest sees it end later.
struct DmaCountdown {
    bool active;
    u32 words, cycles;
};

struct DmaState {
    DmaChannel channels[CHANNELS];
    u32 dpcr, dicr;
    DmaPacedTransfer paced[CDROM + 1]; // the GPU's entry isn't used
    DmaGpuLinkedList list;
    DmaCountdown countdown[CHANNELS];
};
extern DmaState g_dma;
extern bool g_dma_exact_stepping;

inline bool dma_may_run(int ch) { return g_dma.channels[ch].chcr & CHCR_BUSY && g_dma.dpcr >> (4 * ch) & 8; }
void dma_complete(int ch);

// --- RAM as the channels address it ---
inline u32 dma_first_address(const DmaChannel& c) { return c.madr & g_psx_ram_mask & 0x7FFFFC; }
inline u32 dma_next_address(u32 address, u32 step) { return (address + step) & g_psx_ram_mask & 0x7FFFFF; }

inline u32 dma_read_ram(u32 address) {
    u32 word;
    memcpy(&word, g_psx_ram + address, 4);
    return word;
}
inline void dma_write_ram(u32 address, u32 word) {
    // Stores into these blocks have to be noticed: some blocks hold code and are watched, and the kernel's page has its own
    // guards.
    if (g_psx_slow_access || address < 0x10000 || g_psx_block_watch[address >> WATCH_SHIFT])
        psx_write_word(address, word);
    else
        memcpy(g_psx_ram + address, &word, 4);
}

// --- Paced transfers: movie decoder and disc (paced.cpp) ---
void dma_paced_start(int ch, u32 words);
void dma_paced_advance(int ch, u32 cycles);
u32 dma_paced_cycles_to_event(int ch);

// --- Drawing lists (drawing_list.cpp) ---
constexpr u32 DMA_MOST_NODES = 0x40000; // limit for lists that are linked to themselves
void dma_list_start();
void dma_list_cancel();
void dma_list_advance(u32 cycles);
u32 dma_list_cycles_to_event();
void dma_list_hold_processor(); // stalls the processor until the list is finished

// --- Records (trace.cpp) ---
extern DmaListStats g_dma_list_stats;
void dma_trace(char kind, int ch, u32 words, u32 dicr_before, u32 i_stat_before);
void dma_trace_disc_start(u32 words);
void dma_trace_disc_end(const DmaPacedTransfer& done);
void dma_note_disc_load(i32 lba, u32 address, u32 length); // records nothing if `lba` is negative, which means unknown
