// Records of what the CD-ROM drive did recently, for reports and debuggers. Nothing here changes what the guest sees.
#pragma once

#include "common/ring.h"

// --- Always kept ---
// A series of sectors that were read without a pause of more than 30 frames.
struct CdReadBurst {
    u32 start_frame, last_frame;
    u64 start_ms, last_ms; // the host's time
    u32 sectors;
    u32 rate;    // sectors per frame; only used if the divisor is 0
    u32 divisor; // speed, as for cdrom_set_speed; also 0 in the title's loading sequences
};
// Copies the latest bursts, newest first. There are at most 128. Returns their number.
int cdrom_get_bursts(CdReadBurst* out, int count);
u32 cdrom_get_burst_total();
u64 cdrom_get_dataready_fires(); // number of data-ready interrupts that the guest got

struct CdDelayStats {
    u64 count, cycles;
    void add(u64 delay) { count++, cycles += delay; }
};

struct CdromDebugState {
    u64 sequence; // number of entries in the trace so far
    bool has_disc;
    u8 bank, status, request, irq_enable, irq_flag, mode;
    int parameter_count, response_read, response_count;
    bool sector_available;
    int sector_position, sector_size;
    bool reading;
    u8 read_msf[3], seek_msf[3];
    u8 read_command;
    int read_delay;
    u32 irq_delay; // cycles until the interrupt controller gets the flag
    u8 filter_file, filter_channel;
    bool muted;
    u8 pending_command;
    bool pending;
    u32 pending_delay;
    u8 queued_command;
    bool queued;
    int queued_parameters;
    int divisor;
    u64 int1_pended, int1_lost;
    bool int1_pending_now;
    u64 ring_starved, ring_dropped;
    u64 consumer_waits, consumer_wait_cycles;
    i32 last_lba;
    int last_size;
    u32 last_frame;
    u8 last_mode;
    bool last_have_raw;
    u32 i_stat;
};
CdromDebugState cdrom_debug_snapshot();
// Copies bytes of the last sector, beginning at `offset`. Returns how many bytes were copied.
int cdrom_debug_copy_last_sector(int offset, int length, u8* out);

// Writes JSON members without braces. Returns the length that they need.
int cdrom_warm_route_stats_json(char* out, int size);

// --- Recorded while armed ---
struct CdTraceEntry {
    u64 sequence;
    // R, W: a register was read or written. While the guest polls the drive, repeated accesses are left out.
    // C, Q: a command was run or queued.
    // X: a second answer was canceled by a new command.
    // I, F: an interrupt was flagged, or reached the interrupt controller.
    // f: an interrupt was flagged that the guest hasn't enabled.
    // O: an interrupt was flagged before the guest had acknowledged the previous one.
    // P: a deferred interrupt was lost.
    // S: a sector was read.
    // s: the guest didn't get that sector.
    // U: data was replaced before the guest had read all of it.
    // D: DMA read a word.
    // A, a, x: a sector of sound was played, filtered out, or has an unknown format.
    // d: a sector of CD audio was played.
    // o, w: the lid was opened or closed.
    // M: the disc was changed.
    // N: the drive was put into its power-on state.
    char kind;
    u32 value, detail;
    u32 frame, function, store_pc, i_stat; // store_pc: the guest's latest store that went through the bus
    CdromDebugState state;
};
struct CdCommandEntry {
    u64 sequence, cycle;
    u32 frame, function, store_pc, i_stat; // store_pc: the guest's latest store that went through the bus
    char kind;                             // C: the command was run, Q: it was queued
    u8 command;
    u8 parameter_count, parameters[16];
    u8 response_count, response[16];
    CdromDebugState state;
};
struct CdSectorEntry {
    u64 sequence;
    i32 lba, size;
    u32 frame;
    u8 mode;
    bool have_raw;
    u8 raw_mode, file, channel, submode, coding;
    bool delivered, for_speakers;
    u8 data[128];
};

enum CdTimingFlag : u8 {
    TIMING_DELIVERED = 1 << 0,
    TIMING_TO_DMA = 1 << 1, // the sector went to a running DMA transfer, without an interrupt
    TIMING_DEFERRED = 1 << 2,
    TIMING_LOST = 1 << 3,
    TIMING_FLAGGED = 1 << 4,
    TIMING_RAISED = 1 << 5,
};
struct CdTimingRecord {
    u64 sequence;
    u64 due, read, flagged, raised; // guest cycle of each step; 0 if it hasn't happened
    i32 lba;
    u32 frame;
    u8 flags;
};

struct CdromDebugRings {
    Ring<CdTraceEntry> trace;
    Ring<CdCommandEntry> commands;
    Ring<CdSectorEntry> sectors;
    Ring<CdTimingRecord> timing;
};
// Starts or stops recording. Returns false if memory is short. Starting again empties the rings.
bool cdrom_debug_arm(bool on);
CdromDebugRings& cdrom_debug_rings();

void cdrom_timing_reset(); // restarts the statistics
// Writes JSON members without braces. Returns the length that they need.
int cdrom_timing_stats_json(char* out, int size);
