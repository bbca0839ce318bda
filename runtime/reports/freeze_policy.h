// Decides from two seconds of samples whether the game hangs, and whether to write a file about it.
#pragma once

#include "common/types.h"

enum WedgeKind { WEDGE_NONE, HARD_FREEZE, REENTRY_STORM, SLOW_FRAMES, WEDGE_FATAL, SPIN_FREEZE };
const char* wedge_kind_name(int kind);

struct WedgeSample {
    u64 frame;
    u64 exceptions; // number of exceptions taken so far
    u32 moves;      // GuestPlace::moves, not counting exception handlers
    u32 current_func, last_store_pc;
    u64 drawn; // number of commands that changed the picture
};
// Returns the WedgeKind that the samples show. `functions` is the number of different guest functions or places that ran in
// that time: 9 if there were more than 8, -1 if it isn't known. movie_plays(n) returns whether a movie was decoded within the
// last n frames, and may be null.
int freeze_wedge_classify(const WedgeSample* samples, int count, int functions, bool (*movie_plays)(u32 n));

// Decides when to write a file. Each run writes at most one file for a hard freeze and one for everything else, however often
// the game hangs.
struct FreezeDumpPolicy {
    u32 written, failed, suppressed;
    u32 quiet;     // number of healthy samples since the last bad one
    int episode;   // WedgeKind of the current problem, or WEDGE_NONE
    int in_flight; // WedgeKind of the file that is being written, or WEDGE_NONE
    struct {
        u32 failures;
        bool done;
    } other, hard;
};
bool freeze_dump_policy_observe(FreezeDumpPolicy& policy, int kind, bool fatal); // returns true if a file has to be written now
void freeze_dump_policy_record_result(FreezeDumpPolicy& policy, bool ok);
