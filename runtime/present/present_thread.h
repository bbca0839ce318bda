// A thread that shows finished pictures, so that nobody else waits for the display. Pictures lie in two to four slots:
// one is being drawn, the others wait to be shown or are free. It knows no graphics library.
#pragma once

#include "common/types.h"

constexpr int PT_SLOTS = 4;

struct PtConfig {
    int slots;                                            // 2 to 4
    bool (*bind)(void* context, bool on);                 // the present thread takes its graphics context, or lets go of it
    u64 (*present)(void* context, int slot, u64 payload); // shows it; the answer stays with the slot
    void (*release)(void* context, u64 result);           // of an answer that nobody took; may be null
    void* context;
};
bool pt_start(const PtConfig& config);
void pt_stop(); // after everything handed over was shown
bool pt_running();

// --- For the thread that draws ---
int pt_current(); // the slot to draw into; -1: it doesn't run
// Hands over that slot and takes the next free one, waiting for it if need be. *previous: what the last showing of the
// new slot answered, 0 if never shown.
int pt_submit(u64 payload, u64* previous);
void pt_drain(); // waits until everything is shown

struct PtStats {
    u64 submits, presents;
    u64 waits, wait_ns; // handing over found no free slot
    u64 present_ns, present_ns_max;
    int slots, queued_high;
};
void pt_get_stats(PtStats* stats);
