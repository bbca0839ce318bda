// Measures the latency from the player's input to the picture. The frame loop and the presenters mark when each frame reaches
// certain points. They may do so on any thread. This costs nothing until it is armed.
#pragma once

#include "common/types.h"

enum LatencyRingMark { LATENCY_INPUT, LATENCY_PACED, LATENCY_SWAP_BEGIN, LATENCY_SWAP_END, LATENCY_MARKS };
void latency_ring_arm(bool on);
void latency_ring_frame_begin(); // call when the input is taken
void latency_ring_restamp_input();
void latency_ring_mark(LatencyRingMark mark); // records when the latest frame reaches this point

// --- Reading ---
u64 latency_ring_frames();
// Returns false if the frame is no longer kept. Times are 0 for points that weren't marked.
bool latency_ring_get(u64 frame, u64 (&ns)[LATENCY_MARKS]);

struct LatencyStats {
    double mean_us, min_us, max_us, p50_us, p95_us;
    int count;
};
// Returns the times between two marks of the same frame, for the latest `frames` frames. If both marks are the same, returns
// the times from one frame to the next.
LatencyStats latency_ring_stats(LatencyRingMark from, LatencyRingMark to, int frames);
