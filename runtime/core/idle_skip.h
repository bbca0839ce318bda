// Waiting loops of the guest, run in one step.
//
// A loop that comes back to its beginning with everything as it was, and has read nothing that could be
// another value next time, will do the same until a device has an event: its passes up to there are charged
// at once. The guest can't tell. PSX_IDLE_SKIP=0 switches this off. With 1, a register may count down
// meanwhile, if the loop only looks whether it has come to 0.
#pragma once

#include "runtime/include/guest_cycles.h"

void psx_idle_skip_init();
void psx_idle_skip_enable(int on); // as the variable does
extern int g_idle_skip_enabled;    // whether anything is skipped
int psx_idle_skip_is_enabled();    // whether countdowns are, too
// Loops, by the address they begin at, that count down a word of memory on each pass. That is taken for a time-out which
// ends at 0.
void psx_idle_skip_set_store_counter_sites(const u32* sites, u32 count);
// Every countdown runs in full while the same frames run twice, or on several machines: what is found depends on what was
// seen before, which no state holds.
enum IdleSkipWitness : u32 { WITNESS_SESSION = 1, WITNESS_SELF_CHECK = 2 };
void psx_idle_skip_witness(IdleSkipWitness who, bool is_there);

// A device had its turn: look at the next block end whether the guest waits.
void psx_idle_look();
// Not at the next event: translated code will be back right behind it.
void psx_idle_leave_one_out();
int psx_idle_is_looking();
// A block end at which the guest just goes on at pc.
void psx_idle_note_check(CPUState* ctx, u32 pc);
// The host did something for the guest, or to it: what was seen no longer counts.
void psx_idle_forget();

struct IdleSkipStats {
    u64 skips, cycles;
    u32 last_pc, last_period;
};
const IdleSkipStats& psx_idle_skip_stats();
