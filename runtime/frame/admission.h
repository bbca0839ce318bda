// The host's frame in a session: which pictures are shown, and the wait for the next tick.
#pragma once

#include "common/types.h"

// Whether this frame is shown. Movies are shown at a lower rate (PSX_NET_FMV_PRESENT_DIV: one frame in so many). Frames that
// run again aren't shown, except for a few if there are many.
bool netplay_shows_frame();

// Stages the local player's input and returns when the session lets the guest continue, or has ended.
void netplay_barrier_admit();

// PSX_NETPLAY_TIMING=1 measures what a session does to the frame rate.
void netplay_note_present();
struct NetplayTiming {
    u32 frames;
    double guest_ms, admit_ms; // per frame: to run it, and to wait until the next was admitted
    double repeated;           // percentage of frames
    u32 gap_p95, gap_most;     // ms between pictures
};
bool netplay_take_timing(NetplayTiming* timing); // since the last call; false: nothing was measured
