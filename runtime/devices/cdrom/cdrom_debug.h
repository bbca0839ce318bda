// What the drive did recently, for reports and debuggers. Nothing here changes what the guest sees.
#pragma once

#include "common/ring.h"

// --- Always kept ---
// Sectors read without a pause of more than 30 frames between them.
struct CdReadBurst {
    u32 start_frame, last_frame;
    u64 start_ms, last_ms; // the host's time
    u32 sectors;
    u32 rate;    // sectors per frame, if the divisor is 0
    u32 divisor; // as for cdrom_set_speed; 0 also in loading sequences of the title
};
int cdrom_get_bursts(CdReadBurst* out, int count); // newest first, at most 128
u32 cdrom_get_burst_total();
u64 cdrom_get_dataready_fires(); // data-ready interrupts the guest got

struct CdDelayStats {
    u64 count, cycles;
    void add(u64 delay) { count++, cycles += delay; }
};

struct CdromDebugState {
    u64 sequence; // of the trace
    bool has_disc;
    u8 bank, status, request, irq_enable, irq_flag, mode;
    int parameter_count, response_read, response_count;
    bool sector_available;
    int sector_position, sector_size;
    bool reading;
    u8 read_msf[3], seek_msf[3];
    u8 read_command;
    int read_delay;
    u32 irq_delay; // until the interrupt controller gets the flag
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
// Bytes of the last sector from an offset on; returns how many.
int cdrom_debug_copy_last_sector(int offset, int length, u8* out);

int cdrom_warm_route_stats_json(char* out, int size); // members without braces; returns the length they need

// --- Recorded while armed ---
struct CdTraceEntry {
    u64 sequence;
    // R, W registers; C, Q command run, queued; X second answer canceled; I, F interrupt flagged, raised; S, s sector
    // read for the guest, not for it; U data replaced unread; O interrupt flagged over one that waits; P deferred
    // interrupt lost; D DMA word; A, a, x sound sector played, filtered out, refused; d CD audio; o, w lid opens,
    // closes; M disc changed; N power-on
    char kind;
    u32 value, detail;
    u32 frame, function, store_pc, i_stat; // the guest's function and latest store that took the bus
    CdromDebugState state;
};
struct CdCommandEntry {
    u64 sequence, cycle;
    u32 frame, function, store_pc, i_stat; // the guest's function and latest store that took the bus
    char kind;                             // C run, Q queued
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
    TIMING_TO_DMA = 1 << 1, // handed to a running transfer, without an interrupt
    TIMING_DEFERRED = 1 << 2,
    TIMING_LOST = 1 << 3,
    TIMING_FLAGGED = 1 << 4,
    TIMING_RAISED = 1 << 5,
};
struct CdTimingRecord {
    u64 sequence;
    u64 due, read, flagged, raised; // cycles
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
bool cdrom_debug_arm(bool on); // false when memory is short; arming again empties the rings
CdromDebugRings& cdrom_debug_rings();

void cdrom_timing_reset();                        // counts from now on
int cdrom_timing_stats_json(char* out, int size); // members without braces; returns the length they need
