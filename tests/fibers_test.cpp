// Tests switching host stacks, with fibers that take turns and with jumps that leave many stack frames.
#include "platform/fibers.h"
#include "platform/jump.h"
#include <cfenv>
#include <gtest/gtest.h>

namespace {

PsxFiber* s_main;

struct Player {
    PsxFiber* fiber;
    u64 turns;
    u64 sum;
};

void play(void* param) {
    auto& player = *static_cast<Player*>(param);
    for (u64 turn = 1;; ++turn) { // `turn` exists only on this fiber's stack
        player.turns = turn;
        player.sum += turn;
        psx_fiber_switch(s_main);
    }
}

TEST(Fibers, TakeTurnsAndKeepTheirStacks) {
    s_main = psx_fiber_convert_thread();
    EXPECT_EQ(psx_fiber_convert_thread(), s_main);
    EXPECT_EQ(psx_fiber_current(), s_main);

    constexpr u64 turns = 100000;
    Player players[2] = {};
    for (Player& player : players) player.fiber = psx_fiber_create(64 * 1024, play, &player);
    for (u64 turn = 0; turn < turns; ++turn) {
        for (Player& player : players) psx_fiber_switch(player.fiber);
    }
    for (Player& player : players) {
        EXPECT_EQ(player.turns, turns);
        EXPECT_EQ(player.sum, turns * (turns + 1) / 2);
        psx_fiber_destroy(player.fiber);
    }
    psx_fiber_destroy(nullptr);
    EXPECT_EQ(psx_fiber_create(SIZE_MAX - 5, play, nullptr), nullptr);
}

void report_bounds(void* param) {
    const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    uintptr_t lowest, end;
    psx_fiber_stack_bounds(&lowest, &end);
    *static_cast<bool*>(param) = lowest < here && here < end && end - lowest == 256 * 1024;
    psx_fiber_switch(s_main);
}

TEST(Fibers, KnowTheBoundsOfTheirStack) {
    s_main = psx_fiber_convert_thread();
    bool right = false;
    PsxFiber* fiber = psx_fiber_create(256 * 1024, report_bounds, &right);
    psx_fiber_switch(fiber);
    EXPECT_TRUE(right);
    psx_fiber_destroy(fiber);

    const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    uintptr_t lowest, end;
    psx_fiber_stack_bounds(&lowest, &end);
    EXPECT_LT(lowest, here);
    EXPECT_GT(end, here);
}

void round_upwards(void*) {
    fesetround(FE_UPWARD);
    for (;;) psx_fiber_switch(s_main);
}

TEST(Fibers, KeepTheirFloatingPointModes) {
    s_main = psx_fiber_convert_thread();
    PsxFiber* fiber = psx_fiber_create(64 * 1024, round_upwards, nullptr);
    psx_fiber_switch(fiber);
    EXPECT_EQ(fegetround(), FE_TONEAREST);
    psx_fiber_destroy(fiber);
}

JumpPoint s_escape;

// Calls itself, fills its stack frames, and uses every callee-saved register.
__attribute__((noinline)) int dive(int depth, volatile int* sink) {
    volatile char frame[200];
    frame[depth % 200] = static_cast<char>(depth);
    if (*sink < 0) return 0; // never happens, but without this line the compiler assumes endless recursion
    if (depth == 0) jump_to(s_escape, 1 + *sink % 2);
    const int a = *sink, b = a + depth, c = a ^ b, d = b * 3;
    const int below = dive(depth - 1, sink);
    return below + a + b + c + d + frame[depth % 200];
}

// Each time that jump_set returns, the function's variables must still have their values.
__attribute__((noinline)) int escape_many_times(int rounds, int seed) {
    volatile int sink = seed;
    const int a = sink * 3, b = sink * 5, c = sink * 7, d = sink * 11, e = sink * 13, f = sink * 17;
    volatile int done = 0;
    const int why = jump_set(s_escape);
    if (why != 0 && why != 1 + seed % 2) return -1;
    if (a + b + c + d + e + f != 56 * seed) return -2;
    done = done + 1;
    if (done <= rounds) dive(50, &sink);
    return done;
}

void escape_on_fiber(void* param) {
    *static_cast<int*>(param) = escape_many_times(1000, 3);
    psx_fiber_switch(s_main);
}

TEST(Jump, LeavesDeepFramesOnAnyStack) {
    EXPECT_EQ(escape_many_times(100000, 2), 100001) << "as in an hour of play: nothing may pile up";

    s_main = psx_fiber_convert_thread();
    int result = 0;
    PsxFiber* fiber = psx_fiber_create(256 * 1024, escape_on_fiber, &result);
    psx_fiber_switch(fiber);
    EXPECT_EQ(result, 1001);
    psx_fiber_destroy(fiber);
}

__attribute__((noinline)) int inner_escape() {
    const JumpPoint outer = s_escape;
    const int why = jump_set(s_escape);
    if (why == 0) jump_to(s_escape, 7);
    s_escape = outer;
    return why;
}

TEST(Jump, EscapesNestIfTheOuterPointIsRestored) {
    volatile int inner = 0;
    const int why = jump_set(s_escape);
    if (why == 0) {
        inner = inner_escape();
        jump_to(s_escape, 0);
    }
    EXPECT_EQ(inner, 7);
    EXPECT_EQ(why, 1) << "0 would look like the first return";
}

} // namespace
