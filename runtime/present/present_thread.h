// A thread that shows finished pictures, so that no other thread has to wait for the display. There are two to four slots: one
// is being drawn, the others are waiting to be shown, or free. Independent of any graphics library.
#pragma once

#include "common/types.h"

constexpr int PT_SLOTS = 4;

struct PtConfig {
    int slots;                                            // 2 to 4
    bool (*bind)(void* context, bool on);                 // makes the present thread's graphics context current, or releases it
    u64 (*present)(void* context, int slot, u64 payload); // shows the slot; its result is kept for pt_submit
    void (*release)(void* context, u64 result);           // frees a result that pt_submit hasn't returned; may be null
    void* context;
};
bool pt_start(const PtConfig& config);
void pt_stop(); // after showing everything that was submitted
bool pt_running();

// --- For the thread that draws ---
int pt_current(); // the slot to draw into; -1: the thread isn't running
// Submits the current slot and takes the next free one, waiting if necessary. *previous: what `present` returned when the new
// slot was last shown, 0 if it never was.
int pt_submit(u64 payload, u64* previous);
void pt_drain(); // waits until everything is shown

struct PtStats {
    u64 submits, presents;
    u64 waits, wait_ns; // pt_submit found no free slot
    u64 present_ns, present_ns_max;
    int slots, queued_high;
};
void pt_get_stats(PtStats* stats);
