#include "common/host_spans.h"
#include "runtime/diagnostics/latency_ring.h"

#include <gtest/gtest.h>

TEST(Latency, CountsOnlyWhatWasMarked) {
    latency_ring_frame_begin(); // the ring isn't armed yet
    latency_ring_arm(true);
    latency_ring_mark(LATENCY_SWAP_BEGIN); // no frame has begun
    EXPECT_EQ(latency_ring_frames(), 0u);
    for (int frame = 0; frame < 4; frame++) {
        latency_ring_frame_begin();
        latency_ring_mark(LATENCY_PACED);
        if (frame == 2) continue; // this frame isn't shown
        latency_ring_mark(LATENCY_SWAP_BEGIN);
        latency_ring_mark(LATENCY_SWAP_END);
    }
    EXPECT_EQ(latency_ring_stats(LATENCY_INPUT, LATENCY_INPUT, 240).count, 3);
    EXPECT_EQ(latency_ring_stats(LATENCY_INPUT, LATENCY_PACED, 240).count, 4);
    EXPECT_EQ(latency_ring_stats(LATENCY_SWAP_BEGIN, LATENCY_SWAP_END, 240).count, 3);
    const LatencyStats s = latency_ring_stats(LATENCY_INPUT, LATENCY_SWAP_END, 2);
    EXPECT_EQ(s.count, 1);
    EXPECT_TRUE(s.min_us == s.max_us && s.mean_us == s.p95_us && s.p50_us == s.min_us);

    u64 ns[LATENCY_MARKS];
    ASSERT_TRUE(latency_ring_get(2, ns));
    EXPECT_EQ(ns[LATENCY_SWAP_END], 0u);
    for (int frame = 0; frame < 4096; frame++) latency_ring_frame_begin();
    EXPECT_FALSE(latency_ring_get(3, ns));
    EXPECT_TRUE(latency_ring_get(4, ns));
}

TEST(HostSpans, KeepsTheLatestLongOnes) {
    host_frame_stamp(6, 0, 0); // frame stamps aren't armed yet
    const u64 before = host_span_begin();
    host_spans_arm(true);
    while (host_clock_us() < 100) {
    }
    host_span_end(SPAN_DISC_READ, before, 0);
    host_span_end(SPAN_DISC_READ, host_clock_us() + 1000000, 0); // the span ends before it began, as if the clock had gone back
    EXPECT_EQ(host_span_total(), 0u);
    host_frame_stamp(7, 1, 2);
    for (u32 n = 0; n <= HOST_SPANS; n++) host_span_end(SPAN_DISC_READ, 0, n);
    HostSpan span;
    EXPECT_EQ(host_span_total(), HOST_SPANS + 1);
    EXPECT_FALSE(host_span_get(0, span));
    ASSERT_TRUE(host_span_get(HOST_SPANS, span));
    EXPECT_EQ(span.frame, 7u);
    EXPECT_EQ(span.argument, u32(HOST_SPANS));
    EXPECT_TRUE(span.on_main_thread);
    HostFrameStamp stamp;
    ASSERT_TRUE(host_frame_stamp_get(0, stamp));
    EXPECT_EQ(stamp.b, 2u);
    EXPECT_GT(stamp.page_faults, 0u);
}
