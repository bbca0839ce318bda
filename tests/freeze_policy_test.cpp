// Tests when a run counts as hung, and how many reports it may write.
#include "runtime/reports/freeze_policy.h"

#include <gtest/gtest.h>

namespace {

int classify(u64 frames, u64 exceptions, bool moves, int functions = -1, bool (*movie)(u32) = nullptr, bool draws = false) {
    WedgeSample s[20];
    for (u32 i = 0; i < 20; i++)
        s[i] = {100 + frames * i / 19, exceptions * i / 19, 5, 0x80010000 + (moves ? i * 4 : 0), 0x80020000, draws ? i : 0};
    return freeze_wedge_classify(s, 20, functions, movie);
}

TEST(FreezePolicy, ClassifiesHowTheGameHangs) {
    EXPECT_EQ(classify(0, 0, true), HARD_FREEZE);
    EXPECT_EQ(classify(5, 0, true), SLOW_FRAMES);
    EXPECT_EQ(classify(5, 200000, true), REENTRY_STORM);
    EXPECT_EQ(classify(60, 6000, true), WEDGE_NONE);
    EXPECT_EQ(classify(60, 6000, false), SPIN_FREEZE);
    EXPECT_EQ(classify(60, 6000, false, 9), WEDGE_NONE) << "many functions ran";
    EXPECT_EQ(classify(60, 6000, false, 2, [](u32) { return true; }), WEDGE_NONE) << "a movie plays";
    EXPECT_EQ(classify(60, 6000, false, -1, nullptr, true), WEDGE_NONE) << "a small loop draws";
}

TEST(FreezePolicy, WritesOneFileForEachKindOfHang) {
    FreezeDumpPolicy p = {};
    const auto heal = [&] {
        for (int i = 0; i < 20; i++) EXPECT_FALSE(freeze_dump_policy_observe(p, WEDGE_NONE, false));
    };
    for (int i = 0; i < 3; i++) { // if a file can't be written, there are three attempts
        EXPECT_TRUE(freeze_dump_policy_observe(p, SPIN_FREEZE, false)) << i;
        freeze_dump_policy_record_result(p, false);
    }
    EXPECT_FALSE(freeze_dump_policy_observe(p, SLOW_FRAMES, false));
    EXPECT_TRUE(freeze_dump_policy_observe(p, HARD_FREEZE, false)) << "it got worse";
    freeze_dump_policy_record_result(p, true);
    EXPECT_FALSE(freeze_dump_policy_observe(p, HARD_FREEZE, false)) << "the same hang goes on";
    heal();
    EXPECT_FALSE(freeze_dump_policy_observe(p, HARD_FREEZE, false));
    EXPECT_EQ(p.written, 1u);
    EXPECT_EQ(p.failed, 3u);
    EXPECT_EQ(p.suppressed, 2u);
    EXPECT_FALSE(freeze_dump_policy_observe(p, HARD_FREEZE, true));
}

} // namespace
