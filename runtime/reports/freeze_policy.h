// Tells from two seconds of samples whether the game hangs, and decides when that is worth a file.
#pragma once

#include "common/types.h"

enum WedgeKind { WEDGE_NONE, HARD_FREEZE, REENTRY_STORM, SLOW_FRAMES, WEDGE_FATAL, SPIN_FREEZE };
const char* wedge_kind_name(int kind);

struct WedgeSample {
    u64 frame;
    u64 exceptions; // taken so far
    u32 moves;      // GuestPlace::moves, outside of handlers
    u32 current_func, last_store_pc;
    u64 drawn; // commands that change the picture
};
// Returns the WedgeKind that the samples show. `functions`: how many different guest functions or places ran in that time, 9
// for more than 8, -1 not known. `movie_plays`: whether a movie was decoded within the last n frames; may be null.
int freeze_wedge_classify(const WedgeSample* samples, int count, int functions, bool (*movie_plays)(u32 n));

// Each run writes at most one file for a hard freeze and one for everything else, however often it hangs.
struct FreezeDumpPolicy {
    u32 written, failed, suppressed;
    u32 quiet;     // healthy samples since the last bad one
    int episode;   // what is wrong now; WEDGE_NONE: nothing
    int in_flight; // a file is being written
    struct {
        u32 failures;
        bool done;
    } other, hard;
};
bool freeze_dump_policy_observe(FreezeDumpPolicy& policy, int kind, bool fatal); // true: write one now
void freeze_dump_policy_record_result(FreezeDumpPolicy& policy, bool ok);
