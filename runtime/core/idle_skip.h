// Runs the guest's waiting loops in one step.
//
// If a loop returns to its beginning with everything unchanged, and has read nothing that could differ next time, it will
// repeat until the next device event. Its passes up to there are charged at once; the guest can't tell. PSX_IDLE_SKIP=0 turns
// this off. With 1, the loop may also count down a register, if it only checks whether that has reached 0.
#pragma once

#include "runtime/include/guest_cycles.h"

void psx_idle_skip_init();
void psx_idle_skip_enable(int on); // overrides PSX_IDLE_SKIP
extern int g_idle_skip_enabled;    // whether anything is skipped
int psx_idle_skip_is_enabled();    // whether loops that count down are skipped, too
// Sets the start addresses of loops that count down a word of memory on each pass. The word is assumed to be a timeout that
// ends at 0.
void psx_idle_skip_set_store_counter_sites(const u32* sites, u32 count);
// A witness compares two runs of the same frames: the self-check runs them twice, and a session runs them on several machines.
// No countdown is skipped while there is a witness, because which countdowns are found depends on what the detector has seen
// before, and savestates don't contain that.
enum IdleSkipWitness : u32 { WITNESS_SESSION = 1, WITNESS_SELF_CHECK = 2 };
void psx_idle_skip_witness(IdleSkipWitness who, bool is_there);

// Call this after a device event. The next block end then checks whether the guest is waiting.
void psx_idle_look();
// Skips that check after the next event. Called when translated code takes over again right after it.
void psx_idle_skip_next_look();
int psx_idle_is_looking();
// Call this at a block end without an interrupt. The guest continues at pc.
void psx_idle_note_check(CPUState* ctx, u32 pc);
// Call this when the host has done something for the guest, or has changed it. Forgets the loop that is being watched.
void psx_idle_forget();

struct IdleSkipStats {
    u64 skips, cycles;
    u32 last_pc, last_period;
};
const IdleSkipStats& psx_idle_skip_stats();
