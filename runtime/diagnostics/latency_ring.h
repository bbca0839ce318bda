// From the player's input to the picture: moments of the latest frames. The frame loop and the presenters mark them, on
// whichever thread they run; it costs nothing until armed.
#pragma once

#include "common/types.h"

enum LatencyRingMark { LATENCY_INPUT, LATENCY_PACED, LATENCY_SWAP_BEGIN, LATENCY_SWAP_END, LATENCY_MARKS };
void latency_ring_arm(bool on);
void latency_ring_frame_begin(); // the input is taken
void latency_ring_restamp_input();
void latency_ring_mark(LatencyRingMark mark); // of the latest frame

// --- Looking ---
u64 latency_ring_frames();
bool latency_ring_get(u64 frame, u64 (&ns)[LATENCY_MARKS]); // 0: not marked. False when it isn't held

struct LatencyStats {
    double mean_us, min_us, max_us, p50_us, p95_us;
    int count;
};
// Between two marks of the same frame, or with the same mark twice from frame to frame; over the latest `frames` of them.
LatencyStats latency_ring_stats(LatencyRingMark from, LatencyRingMark to, int frames);
