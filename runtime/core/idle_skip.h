// Waiting loops of the guest, run in one step: a loop that only reads memory does the same until the next device
// event, so its iterations up to there are charged at once. One register may count down meanwhile; it is taken to
// be a time-out that ends at 0. PSX_IDLE_SKIP=1 switches this on.
#pragma once

#include "runtime/include/guest_cycles.h"

void psx_idle_skip_init();

// The device service is done: for the next few block ends look whether the guest waits.
void psx_idle_watch();
int psx_idle_is_watching();
// A block end with nothing else to do; the guest goes on at pc.
void psx_idle_note_check(CPUState* ctx, u32 pc);
// Other things happened: what was seen no longer counts.
void psx_idle_forget();

struct IdleSkipStats {
    u64 skips, cycles;
    u32 last_pc, last_period;
};
const IdleSkipStats& psx_idle_skip_stats();
