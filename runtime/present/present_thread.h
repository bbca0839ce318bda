// A thread that shows finished pictures, so that no other thread has to wait for the display. There are two to four slots: one
// is being drawn, the others are waiting to be shown, or free. Independent of any graphics library.
#pragma once

#include "common/types.h"

constexpr int PT_SLOTS = 4;

struct PtConfig {
    int slots;                                            // 2 to 4
    bool (*bind)(void* context, bool on);                 // makes the present thread's graphics context current, or releases it
    u64 (*present)(void* context, int slot, u64 payload); // shows the slot's picture; the result is kept for pt_submit
    void (*release)(void* context, u64 result);           // frees a result that pt_submit hasn't returned; may be null
    void* context;
};
bool pt_start(const PtConfig& config);
// Stops the thread after everything that was submitted has been shown.
void pt_stop();

// --- For the thread that draws ---
// Returns the slot to draw into, or -1 if the thread isn't running.
int pt_current();
// Submits the current slot and takes the next free one, waiting for it if necessary. Stores in *previous what `present`
// returned when the new slot was last shown, or 0 if it never was.
int pt_submit(u64 payload, u64* previous);

struct PtStats {
    u64 submits, presents;
    u64 waits, wait_ns; // how often and how long pt_submit waited for a free slot
    u64 present_ns, present_ns_max;
    int slots, queued_high;
};
void pt_get_stats(PtStats* stats);
