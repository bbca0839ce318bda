// Tests the thread that executes recorded commands, and which thread has the graphics context in the meantime.
#include "runtime/render/render_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr u64 MIB = 1 << 20;

// A fake renderer that records what it gets, and notices if two threads have the context.
struct Renderer {
    std::vector<u32> seen; // the first word of each payload, or the size if there is none
    std::atomic<int> holders{0};
    std::atomic<bool> shared{false};
    std::atomic<u64> ticks{0};
    std::atomic<int> slow_us{0};
    bool wrong_bytes = false;

    static void bind(void* self, bool on) {
        auto& r = *static_cast<Renderer*>(self);
        if ((r.holders += on ? 1 : -1) > 1) r.shared = true;
    }
    static void execute(void* self, const RtRecordHeader* record, const void* payload) {
        auto& r = *static_cast<Renderer*>(self);
        EXPECT_TRUE(rt_on_render_thread());
        if (r.slow_us) std::this_thread::sleep_for(std::chrono::microseconds(r.slow_us));
        u32 first = record->payload_bytes;
        if (first >= 4) memcpy(&first, payload, 4);
        const u8* bytes = static_cast<const u8*>(payload);
        for (u32 i = 4; i < record->payload_bytes; i++) r.wrong_bytes |= bytes[i] != u8(first);
        r.seen.push_back(first);
    }
    static u64 tick(void* self, u64) {
        static_cast<Renderer*>(self)->ticks++;
        return 0;
    }
    RtConfig config(u64 ring = MIB, int ahead = 1) { return {ring, ahead, execute, bind, this, tick}; }
};

// Writes a command whose payload is the value, padded with its lowest byte.
void write(u32 value, u32 bytes) {
    void* payload = rt_cmd_begin(1, 0, bytes);
    ASSERT_NE(payload, nullptr);
    memset(payload, u8(value), bytes);
    memcpy(payload, &value, 4);
    rt_cmd_commit();
}

TEST(RenderThread, ExecutesEverythingInOrder) {
    Renderer renderer;
    renderer.holders = 1;
    ASSERT_TRUE(rt_start(renderer.config(MIB, 2)));
    u32 value = 0;
    for (int frame = 0; frame < 40; frame++) {
        for (int i = 0; i < 300; i++) write(value, 4 + value % 1500), value++;
        rt_frame_end();
        ASSERT_LE(rt_frames_ahead(), 1);
    }
    rt_stop();
    ASSERT_EQ(renderer.seen.size(), value);
    for (u32 i = 0; i < value; i++) ASSERT_EQ(renderer.seen[i], i);
    EXPECT_FALSE(renderer.wrong_bytes);
    EXPECT_FALSE(renderer.shared);
    EXPECT_EQ(renderer.holders, 1); // the thread that stops it gets the context back

    RtStats stats;
    rt_get_stats(&stats);
    EXPECT_EQ(stats.records, value);
    EXPECT_EQ(stats.frames_produced, 40u);
    EXPECT_EQ(stats.frames_consumed, 40u);
    EXPECT_FALSE(stats.active);
}

// Emulation waits in rt_frame_end(), and right afterwards the test waits for everything else.
TEST(RenderThread, WakesEmulationAfterEachOfManyWaits) {
    Renderer renderer;
    RtConfig config = renderer.config();
    config.execute = [](void*, const RtRecordHeader*, const void*) {};
    ASSERT_TRUE(rt_start(config));
    constexpr u32 ROUNDS = 150'000;
    for (u32 round = 0; round < ROUNDS; round++) {
        for (u32 i = 0; i < 1 + round % 8; i++) {
            rt_cmd_begin(1, 0, 4);
            rt_cmd_commit();
        }
        rt_frame_end();
        if (round % 2) rt_drain();
    }
    rt_stop();
    RtStats stats;
    rt_get_stats(&stats);
    EXPECT_EQ(stats.frames_consumed, ROUNDS);
}

TEST(RenderThread, RefusesRecordsThatAreTooLarge) {
    Renderer renderer;
    EXPECT_FALSE(rt_start(renderer.config(MIB - 16)));
    EXPECT_FALSE(rt_start(renderer.config(MIB + 16)));
    EXPECT_EQ(rt_cmd_begin(1, 0, 4), nullptr); // no thread is running
    ASSERT_TRUE(rt_start(renderer.config()));
    EXPECT_FALSE(rt_start(renderer.config()));
    EXPECT_EQ(rt_cmd_begin(0, 0, 4), nullptr);
    EXPECT_EQ(rt_cmd_begin(1, 0, MIB / 2 - 15), nullptr);
    EXPECT_EQ(rt_cmd_begin(1, 0, UINT32_MAX), nullptr);
    for (u32 i = 0; i < 5; i++) write(i, MIB / 2 - 16);
    ASSERT_NE(rt_cmd_begin(2, 0, 0), nullptr);
    EXPECT_EQ(rt_cmd_begin(2, 0, 0), nullptr); // the first command is still open
    rt_cmd_commit();
    rt_stop();
    EXPECT_EQ(renderer.seen.size(), 6u);
    RtStats stats;
    rt_get_stats(&stats);
    EXPECT_EQ(stats.oversize, 2u);
}

TEST(RenderThread, LendsTheContextAfterFinishingItsWork) {
    Renderer renderer;
    renderer.holders = 1;
    ASSERT_TRUE(rt_start(renderer.config()));
    rt_release(); // has no effect, because the context wasn't taken
    renderer.slow_us = 50;
    for (u32 i = 0; i < 70; i++) {
        write(i, 4);
        rt_acquire(i == 69 ? nullptr : "look");
        EXPECT_EQ(renderer.seen.size(), i + 1);
        EXPECT_TRUE(rt_held());
        rt_frame_end(); // records nothing while the context is taken
        rt_acquire("again");
        rt_release();
    }
    RtAcquireEvent events[100];
    EXPECT_EQ(rt_acquire_events(events, 0), 0);
    EXPECT_EQ(rt_acquire_events(events, 100), 64);
    EXPECT_EQ(events[0].reason, std::string("?"));
    EXPECT_EQ(events[0].frame, 69u);
    EXPECT_EQ(events[1].reason, std::string("look"));
    rt_acquire("end");
    rt_stop();
    EXPECT_EQ(renderer.holders, 1);
    EXPECT_FALSE(renderer.shared);
}

TEST(RenderThread, TicksOnlyIfItsOwnThreadRequestsIt) {
    struct Ticking : Renderer {
        static void ask(void* self, const RtRecordHeader*, const void*) {
            static_cast<Ticking*>(self)->seen.push_back(0);
            rt_tick_at(rt_now_ns() + 2000000);
            rt_tick_at(0);
        }
    } renderer;
    RtConfig config = renderer.config();
    config.execute = Ticking::ask;
    ASSERT_TRUE(rt_start(config));
    rt_tick_at(1); // has no effect, because only the render thread can ask for this
    write(0, 4);
    rt_frame_end();
    while (!renderer.ticks) std::this_thread::yield();
    rt_stop();
    EXPECT_EQ(renderer.ticks, 1u);
}

} // namespace
