// Records of what the DMA channels did recently, for reports and debuggers. Before dma_debug_arm, there are only counters.
#pragma once

#include "common/ring.h"

struct DmaTraceEntry {
    u64 cycle;
    u32 frame;
    char kind;  // 'S': start, 'C': completion, 'W': write to the interrupt register
    i8 channel; // -1 for 'W'
    u32 words;  // number of words for 'S', written value for 'W'
    u32 madr, bcr, chcr;
    u32 dpcr, dicr_before, dicr_after;
    u32 i_stat_before, i_stat_after;
    u32 function, store_pc; // store_pc: the guest's latest store that went through the bus
};

// A block that the disc channel brought into RAM.
struct DmaDiscLoad {
    i32 lba;
    u32 address, length;
};

// A transfer from the disc drive: what the guest asked for, and how it ended.
struct DmaDiscTransfer {
    enum : u32 { WORDS = 16 };
    struct Moment {
        u32 frame, dicr, i_stat;
        int sector_position;
        bool sector_available;
    } start, end;
    u32 address, final_address, step;
    u32 words, moved;
    u32 bcr, chcr, dpcr;
    u32 function, store_pc; // function and store instruction that started the transfer
    i32 lba;
    int sector_size;
    u8 mode; // mode register of the drive
    bool completed;
    u32 kept; // number of words in `first` and in `last`
    u32 first[WORDS], last[WORDS];
};

// A drawing list that stalled the processor.
struct DmaHold {
    u64 cycle;
    u32 frame;
    u32 held_cycles, words, nodes, steps;
    u32 host_microseconds;
    u32 madr, store_pc;
    bool in_exception;
    bool still_active; // the list wasn't finished when the stall ended
};
struct DmaHoldTotals {
    u64 count, held_cycles, words, steps, host_microseconds;
    void add(const DmaHold& hold) {
        count++;
        held_cycles += hold.held_cycles;
        words += hold.words;
        steps += hold.steps;
        host_microseconds += hold.host_microseconds;
    }
};

struct DmaListCancel {
    u32 store_pc, chcr, nodes, words;
    u64 cycles, polls; // counted since the list's start
};
struct DmaListStats {
    enum : u32 { CANCELS = 8 };
    u64 starts, starts_dropped, completes, cancels;
    // How often the guest read the channel's register. `polls` only counts reads while a list was being walked.
    u64 reads, polls;
    u32 nodes_last, nodes_max, words_last, words_max;
    u64 cycles_last, cycles_max;
    // Cycle at which the latest list started, and the value of `polls` at that moment.
    u64 begun, polls_before;
    u32 store_pc;
    DmaListCancel canceled[CANCELS]; // the latest canceled lists; number n is at index n % CANCELS
};

struct DmaDebugRings {
    Ring<DmaTraceEntry> trace;
    Ring<DmaDiscLoad> disc_loads;
    Ring<DmaDiscTransfer> disc_transfers;
    Ring<DmaHold> holds;
    // exception_hold_totals only counts stalls inside an exception handler.
    DmaHoldTotals hold_totals, exception_hold_totals;
};
bool dma_debug_arm(bool on); // returns false if memory is short
DmaDebugRings& dma_debug_rings();
const DmaListStats& dma_debug_list_stats();

struct DmaDebugChannel {
    u32 madr, bcr, chcr;
    bool active;
    u32 words_left;
    // Cycles that a paced transfer hasn't spent on words yet. For a drawing list, the cycles until its next step. For any other
    // transfer, the cycles until its completion.
    u32 cycles;
};
DmaDebugChannel dma_debug_channel(int channel);
