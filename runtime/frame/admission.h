// Controls the host's frames in a netplay session: which pictures are shown, and the wait for the next tick.
#pragma once

#include "common/types.h"

// Returns whether this frame is shown. Of movies, only one in PSX_NET_FMV_PRESENT_DIV frames is shown. Frames that run again
// aren't shown, except for a few if there are many.
bool netplay_shows_frame();

// Stages the local player's input. Returns when the session lets the guest continue or has ended, or when the player
// quits.
void netplay_barrier_admit();

// Notes that a picture was shown. With PSX_NETPLAY_TIMING=1, this measures what a session does to the frame rate.
void netplay_note_present();
struct NetplayTiming {
    u32 frames;
    // Average time from a frame's admission until the host waits for the next one, and average length of that wait. The first
    // value includes the wait that keeps the game at its normal speed.
    double guest_ms, admit_ms;
    double repeated;       // percentage of frames that ran again
    u32 gap_p95, gap_most; // 95th percentile and maximum of the time between two pictures, in ms
};
// Returns the measurements since the last call. Returns false if nothing was measured.
bool netplay_take_timing(NetplayTiming* timing);
