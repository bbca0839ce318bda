// Tests poses and views between two of the guest's frames.
#include "runtime/core/cycle_windows.h"
#include "runtime/gte/gte.h"
#include "runtime/include/plugin_motion.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>
#include <memory>

namespace {

constexpr u32 PLACE = 0x80010000;

using Values = std::vector<i32>;
const Values AHEAD = {4096, 0, 0, 0, 4096, 0, 0, 0, 4096}, LEFT = {0, -4096, 0, 4096, 0, 0, 0, 0, 4096},
             MIRRORED = {4096, 0, 0, 0, 4096, 0, 0, 0, -4096};

// Writes an object of the given type. Its halfwords come first, then its words. The words of a matrix start at offset 20.
void write(u32 type, Values values) {
    const size_t halves = type == MOTION_VECTOR || type == MOTION_WORD ? 0 : std::min<size_t>(values.size(), 9);
    for (size_t i = 0; i < values.size(); i++)
        if (i < halves)
            psx_host_write_half(PLACE + u32(i) * 2, u16(values[i]));
        else
            psx_host_write_word(PLACE + (halves ? 20 : 0) + u32(i - halves) * 4, u32(values[i]));
}
Values read(u32 type, size_t count) {
    Values values;
    const size_t halves = type == MOTION_VECTOR || type == MOTION_WORD ? 0 : std::min<size_t>(count, 9);
    for (size_t i = 0; i < count; i++)
        values.push_back(i < halves ? i16(psx_read_half(PLACE + u32(i) * 2))
                                    : i32(psx_read_word(PLACE + (halves ? 20 : 0) + u32(i - halves) * 4)));
    return values;
}
Values operator+(Values a, const Values& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

struct MotionTest : testing::Test {
    MotionTest() { power_on(); }
    std::unique_ptr<PsxMotionSet, void (*)(PsxMotionSet*)> set{psx_motion_set_create(4), psx_motion_set_destroy};
    PsxMotionStats stats;

    u32 two_frames(u32 type, const Values& older, const Values& newer, const double* limits = nullptr, u32 gap = 1) {
        for (const Values* pose : {&older, &newer}) {
            write(type, *pose);
            psx_motion_begin(set.get(), pose == &older ? 0 : gap);
            EXPECT_EQ(psx_motion_track(set.get(), type, PLACE, 7), 1);
        }
        return psx_motion_prepare(set.get(), limits, &stats);
    }
};

TEST_F(MotionTest, WritesThePoseBetweenTwoFrames) {
    const struct {
        u32 type;
        Values older, newer, between;
    } cases[] = {
        {MOTION_MATRIX, AHEAD + Values{0, 0, 5}, LEFT + Values{100, -200, 5},
         Values{2896, -2896, 0, 2896, 2896, 0, 0, 0, 4096, 50, -100, 5}},
        {MOTION_PLACE, AHEAD + Values{0, 0, 5}, LEFT + Values{100, -200, 5}, LEFT + Values{50, -100, 5}},
        {MOTION_VECTOR, {0, 1 << 30, -8}, {2, -(1 << 30), 8}, {1, 0, 0}},
        {MOTION_SVECTOR, {-100, 0, 10}, {100, 0, 20}, {0, 0, 15}},
        {MOTION_ANGLES, {4090, 0, 100}, {6, 4000, 200}, {0, 4048, 150}}, // angles turn the shorter way round
        {MOTION_WORD, {-10}, {20}, {5}},
        {MOTION_ROTATION, AHEAD, LEFT, {2896, -2896, 0, 2896, 2896, 0, 0, 0, 4096}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(two_frames(c.type, c.older, c.newer), 1u) << c.type;
        for (const auto& [t, expected] : {std::pair{0.5, c.between}, {1.0, c.newer}}) {
            psx_motion_apply(set.get(), t);
            EXPECT_EQ(read(c.type, expected.size()), expected) << c.type << " at " << t;
        }
    }
}

TEST_F(MotionTest, DoesntSmoothJumps) {
    const Values here = AHEAD + Values{0, 0, 0}, there = LEFT + Values{300, 400, 0};
    const struct {
        u32 type;
        Values older, newer;
        double limits[2];
        u32 gap;
        u32 pairs, rejected;
    } cases[] = {
        {MOTION_MATRIX, here, there, {500, 0}, 1, 1, 0},
        {MOTION_MATRIX, here, there, {499, 0}, 1, 0, 1},
        {MOTION_MATRIX, here, there, {250, 0}, 2, 1, 0}, // the limit is per frame, and these frames are two apart
        {MOTION_MATRIX, here, there, {0, 1}, 1, 0, 1},   // a quarter turn is more than 1
        {MOTION_PLACE, here, there, {0, 1}, 1, 1, 0},
        {MOTION_ROTATION, AHEAD, MIRRORED, {0, 0}, 1, 0, 1},
        {MOTION_ANGLES, {0, 0, 0}, {1024, 0, 0}, {0, 1}, 1, 0, 1},
        {MOTION_WORD, {0}, {11}, {10, 0}, 1, 0, 1},
        {MOTION_WORD, {0}, {11}, {0, 0}, 0, 0, 0}, // frames that are 0 or 9 apart don't form a pair
        {MOTION_WORD, {0}, {11}, {0, 0}, 9, 0, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(two_frames(c.type, c.older, c.newer, c.limits, c.gap), c.pairs) << &c - cases;
        EXPECT_EQ(stats.rejected, c.rejected) << &c - cases;
        EXPECT_EQ(stats.unmatched, 1 - c.pairs - c.rejected) << &c - cases;
    }
}

TEST_F(MotionTest, BlendsOneObject) {
    i32 value = 0;
    two_frames(MOTION_WORD, {10}, {20});
    EXPECT_EQ(psx_motion_blend_at(set.get(), MOTION_WORD, PLACE, 0.5, &value), 1);
    EXPECT_EQ(value, 15);
    EXPECT_EQ(psx_motion_blend_at(set.get(), MOTION_WORD, PLACE + 4, 0.5, &value), -1);
    write(MOTION_WORD, {30});
    // Tracked as another object, which has no partner in the previous frame.
    psx_motion_track(set.get(), MOTION_WORD, PLACE, 8);
    EXPECT_EQ(psx_motion_blend_at(set.get(), MOTION_WORD, PLACE, 0.5, &value), 0);
    EXPECT_EQ(value, 30);
    EXPECT_EQ(psx_motion_prepare(set.get(), nullptr, &stats), 0u);
    EXPECT_EQ(stats.captured, 1u);
    EXPECT_EQ(psx_motion_blend_at(set.get(), MOTION_WORD, PLACE, 0.5, &value), 0);
    EXPECT_EQ(value, 30);
    for (int i = 0; i < 3; i++) EXPECT_EQ(psx_motion_track(set.get(), MOTION_WORD, PLACE, 0), 1);
    EXPECT_EQ(psx_motion_track(set.get(), MOTION_WORD, PLACE, 0), 0); // the set is full
    psx_motion_invalidate(set.get());
    EXPECT_EQ(psx_motion_blend_at(set.get(), MOTION_WORD, PLACE, 0.5, &value), -1);
    EXPECT_EQ(psx_motion_set_create(0), nullptr);
}

// --- Projections ---

// Projects points like a guest whose camera is at `x`. Returns the screen column of the last point.
int draw(CPUState& cpu, i32 x) {
    enum { RTPS = 0x180001, RTPT = 0x280030, PLANE = 26 };
    cpu.gpr[31] = 0x80012340;
    for (u32 i = 0; i < 3; i++) {
        gte_write_ctrl(&cpu, 2 * i, 0x1000);
        gte_write_ctrl(&cpu, 5 + i, i == 0 ? u32(x) : i == 2 ? 1000 : 0);
    }
    gte_write_ctrl(&cpu, PLANE, 1000);
    for (u32 i = 0; i < 6; i++) gte_write_data(&cpu, i, i % 2 ? 0 : i);
    for (const u32 command : {RTPT, RTPS}) psx_hle_gte_execute(&cpu, command);
    EXPECT_EQ(gte_read_ctrl(&cpu, 5), u32(x)); // unchanged for the guest, whatever the projection used
    return i16(gte_read_data(&cpu, 14));
}

struct ProjectionTest : testing::Test {
    ProjectionTest() : cpu(*power_on()) {}
    CPUState& cpu;
    PsxProjectionHistory* history = psx_projection_create(3);
    PsxProjectionStats stats;
    ~ProjectionTest() override { psx_projection_destroy(history); }

    void capture(i32 x, i32 frames = 1, double max_move = 100, int times = 1) {
        psx_projection_capture_begin(history);
        for (int i = 0; i < times; i++) EXPECT_EQ(draw(cpu, x), x);
        psx_projection_capture_end(history, frames, max_move);
        psx_projection_stats(history, &stats);
    }
    int replay(i32 x, u32 t16) {
        PsxCycleWindowSave window;
        EXPECT_TRUE(psx_cycle_freeze_begin(&window, 0, nullptr));
        psx_projection_replay_begin(history, t16);
        const int seen = draw(cpu, x);
        psx_projection_replay_end(history);
        psx_cycle_freeze_end(&window);
        psx_projection_stats(history, &stats);
        return seen;
    }
};

TEST_F(ProjectionTest, GivesTheViewBetweenTwoFrames) {
    capture(0);
    EXPECT_EQ(stats.unmatched, 2u);
    EXPECT_EQ(replay(0, 32768), 0);
    capture(80);
    EXPECT_EQ(stats.blendable, 2u);
    EXPECT_EQ(stats.changed, 2u);
    for (const auto& [t16, x] : {std::pair{0u, 0}, {32768u, 40}, {65536u, 80}, {~0u, 80}}) {
        EXPECT_EQ(replay(80, t16), x);
        EXPECT_EQ(stats.replayed, 2u);
    }
    EXPECT_EQ(replay(81, 32768), 81); // not the position that was captured, so it isn't replaced
    EXPECT_EQ(draw(cpu, 80), 80);
    psx_projection_replay_begin(history, 0); // no effect, because guest time isn't stopped
    EXPECT_EQ(draw(cpu, 80), 80);
}

TEST_F(ProjectionTest, RefusesFramesThatDontFollowEachOther) {
    capture(0);
    capture(101);
    EXPECT_EQ(stats.rejected, 2u);
    capture(0, 2);
    EXPECT_EQ(stats.blendable, 2u); // in two frames, twice the distance is allowed
    capture(0, 9);
    EXPECT_EQ(stats.unmatched, 2u);
    capture(0, 1, 100, 2); // records more points than there is room for
    EXPECT_EQ(stats.dropped, 1u);
    EXPECT_EQ(stats.unmatched, 3u);
    capture(0);
    EXPECT_EQ(stats.unmatched, 2u);
    psx_projection_reset_session();
    capture(0);
    EXPECT_EQ(stats.unmatched, 2u);
    for (const u32 capacity : {0u, 262145u}) EXPECT_EQ(psx_projection_create(capacity), nullptr);
}

} // namespace
