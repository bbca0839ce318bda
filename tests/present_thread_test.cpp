// Tests the thread that shows finished pictures.
#include "runtime/present/present_thread.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

struct Screen {
    bool works = true;
    std::vector<u64> shown, released;
    int bound = 0;
    u64 marks = 100; // returned by the function that shows a picture

    static bool bind(void* self, bool on) {
        auto& s = *static_cast<Screen*>(self);
        s.bound += on ? 1 : -1;
        return s.works;
    }
    static u64 present(void* self, int slot, u64 payload) {
        auto& s = *static_cast<Screen*>(self);
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        EXPECT_EQ(int(payload % 10), slot);
        s.shown.push_back(payload / 10);
        return ++s.marks;
    }
    static void release(void* self, u64 result) { static_cast<Screen*>(self)->released.push_back(result); }
    PtConfig config(int slots) { return {slots, bind, present, release, this}; }
};

TEST(PresentThread, ShowsEveryPictureInOrderAndWaitsForItsSlots) {
    for (int slots = 2; slots <= 4; slots++) {
        Screen screen;
        ASSERT_TRUE(pt_start(screen.config(slots)));
        EXPECT_FALSE(pt_start(screen.config(slots)));
        u64 taken = 0;
        for (u64 i = 0; i < 50; i++) {
            u64 previous;
            const int drawn = pt_current();
            EXPECT_NE(pt_submit(i * 10 + u64(drawn), &previous), drawn);
            taken += previous != 0;
        }
        pt_stop(); // stops while some pictures are still waiting to be shown
        EXPECT_EQ(pt_current(), -1);
        ASSERT_EQ(screen.shown.size(), 50u);
        for (u64 i = 0; i < 50; i++) EXPECT_EQ(screen.shown[i], i);
        EXPECT_EQ(taken + screen.released.size(), 50u); // each result was returned or released
        EXPECT_EQ(screen.bound, 0);
        PtStats stats;
        pt_get_stats(&stats);
        EXPECT_EQ(stats.presents, 50u);
        EXPECT_GT(stats.waits, 0u);
        EXPECT_LT(stats.queued_high, slots + 1);
    }
}

TEST(PresentThread, SaysWhenItCantStart) {
    Screen screen;
    EXPECT_FALSE(pt_start(screen.config(1)));
    EXPECT_FALSE(pt_start(screen.config(5)));
    screen.works = false; // there is no second graphics context
    EXPECT_FALSE(pt_start(screen.config(2)));
    u64 previous;
    EXPECT_EQ(pt_submit(0, &previous), -1);
}

} // namespace
