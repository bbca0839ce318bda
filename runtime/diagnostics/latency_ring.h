// Latency from the player's input to the picture: timestamps of the latest frames, set by the frame loop and the presenters, on
// any thread. Costs nothing until armed.
#pragma once

#include "common/types.h"

enum LatencyRingMark { LATENCY_INPUT, LATENCY_PACED, LATENCY_SWAP_BEGIN, LATENCY_SWAP_END, LATENCY_MARKS };
void latency_ring_arm(bool on);
void latency_ring_frame_begin(); // call when the input is taken
void latency_ring_restamp_input();
void latency_ring_mark(LatencyRingMark mark); // of the latest frame

// --- Reading ---
u64 latency_ring_frames();
bool latency_ring_get(u64 frame, u64 (&ns)[LATENCY_MARKS]); // ns 0: not marked. False: the frame is no longer held

struct LatencyStats {
    double mean_us, min_us, max_us, p50_us, p95_us;
    int count;
};
// Times between two marks of the same frame; if both are the same mark, from frame to frame. Over the latest `frames` frames.
LatencyStats latency_ring_stats(LatencyRingMark from, LatencyRingMark to, int frames);
