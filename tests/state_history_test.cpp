// Tests going back in time, and running the same time twice.
#include "tests/state_rig.h"

#include "runtime/core/timers.h"
#include "runtime/state/history.h"
#include "runtime/state/rewind.h"
#include "runtime/state/self_check.h"

#include <gtest/gtest.h>
#include <random>

namespace {

// --- Differences between states ---

using Bytes = std::vector<u8>;

void add(StateHistory& history, const Bytes& state) {
    history.begin();
    for (size_t at = 0; at < state.size(); at += 1000) // the pieces have other sizes than the history's blocks
        history.put(&state[at], std::min<size_t>(1000, state.size() - at));
    history.end();
}
Bytes look_back(StateHistory& history, size_t steps) {
    const auto state = history.look_back(steps);
    return Bytes(state.begin(), state.end());
}

TEST(StateHistory, RestoresEveryState) {
    std::minstd_rand random(1);
    StateHistory history;
    history.set_limit(12);
    std::vector<Bytes> states;
    Bytes state(100000);
    for (int i = 0; i < 30; i++) {
        for (int k = 0; k < 50; k++) state[random() % state.size()] = u8(random());
        state.resize(90000 + random() % 20000); // the state grows and shrinks
        states.push_back(state);
        add(history, state);
    }
    ASSERT_EQ(history.count(), 12u);
    for (size_t steps : {0, 11, 3, 4, 0, 7, 99}) // in any order; beyond the oldest state, the oldest is returned
        EXPECT_EQ(look_back(history, steps), states[29 - std::min<size_t>(steps, 11)]) << steps;
    EXPECT_LT(history.memory(), 500000u);

    history.forget_newer_than(5);
    EXPECT_EQ(history.count(), 7u);
    EXPECT_EQ(look_back(history, 0), states[24]);
    add(history, states[3]);
    EXPECT_EQ(look_back(history, 0), states[3]);
    EXPECT_EQ(look_back(history, 2), states[23]);
    history.clear();
    EXPECT_TRUE(look_back(history, 0).empty());
}

// --- The browser ---

class Rewind : public testing::Test {
protected:
    CPUState* cpu = busy::power_on_without_card();
    Rewind() {
        psx_rewind_configure(memory_get_bios_checksum(), 0x80010000);
        psx_rewind_set_interval(3);
        psx_rewind_set_enabled(true);
    }
    ~Rewind() override { psx_rewind_shutdown(); }
    void play(int frames) { busy::run_to_frame(cpu, interrupts_vblank_count() + u64(frames), psx_rewind_note_frame); }
    void serve_browser() { busy::run_to_frame(cpu, 0); } // stops at the next block end
    u64 now = 1000;
    void hold(bool left, bool right, bool accept, bool cancel, int ms = 20) {
        psx_rewind_nav_held(left, right, accept, cancel, now);
        now += u64(ms);
        psx_rewind_nav_held(left, right, accept, cancel, now);
    }
    void press(bool left, bool right, bool accept, bool cancel) {
        hold(left, right, accept, cancel);
        hold(false, false, false, false);
    }
    static std::vector<u32> picture() {
        const u32* pixels = nullptr;
        int width = 0, height = 0;
        EXPECT_TRUE(psx_rewind_overlay_image(&pixels, &width, &height));
        return {pixels, pixels + width * height};
    }
};

TEST_F(Rewind, ContinuesFromTheChosenState) {
    play(31);
    EXPECT_EQ(psx_rewind_snap_count(), 10);
    const u64 last_state = psx_cycle_count;
    psx_rewind_toggle();
    ASSERT_TRUE(psx_rewind_is_open());
    hold(false, false, true, false); // the key that opened it is still down
    EXPECT_TRUE(psx_rewind_is_open());
    hold(false, false, false, false);
    for (int i = 0; i < 4; i++) press(true, false, false, false);
    press(false, true, false, false);
    press(false, false, true, false);
    EXPECT_FALSE(psx_rewind_is_open());
    serve_browser();
    const double frames_back = double(last_state - psx_cycle_count) / g_psx_vblank_cycles;
    EXPECT_NEAR(frames_back, 3 * 3 + 1, 1); // three states before the last one
    EXPECT_EQ(psx_rewind_snap_count(), 7);
    play(9);
    EXPECT_EQ(psx_rewind_snap_count(), 10);
}

// The browser is drawn again while it slides out, for example because the window's width has changed.
TEST_F(Rewind, ShowsTheChosenStateAsTheLatestAfterwards) {
    play(31);
    psx_rewind_toggle();
    for (int i = 0; i < 10; i++) psx_rewind_present_tick(now += 50);
    hold(false, false, false, false);
    for (int i = 0; i < 8; i++) press(true, false, false, false);
    press(false, false, true, false);
    serve_browser();
    ASSERT_EQ(psx_rewind_snap_count(), 2);
    const std::vector<u32> closing = picture();
    psx_rewind_toggle();
    EXPECT_TRUE(picture() == closing);
}

TEST_F(Rewind, CanBeCanceledAndDisabled) {
    psx_rewind_toggle();
    const u32* pixels;
    int width, height;
    EXPECT_TRUE(psx_rewind_overlay_image(&pixels, &width, &height)); // the picture says that there are no states yet
    hold(false, false, false, false);
    press(false, false, true, false);
    EXPECT_FALSE(psx_rewind_is_open());
    play(10);
    const u64 before = psx_cycle_count;
    psx_rewind_toggle();
    hold(false, false, false, false);
    hold(true, false, false, false, 2000); // while the key is held, steps back to the oldest state
    press(false, false, false, true);
    serve_browser();
    EXPECT_GE(psx_cycle_count, before);

    for (int i = 0; i < 40; i++) psx_rewind_present_tick(now += 16);
    EXPECT_FALSE(psx_rewind_overlay_image(&pixels, &width, &height));
    EXPECT_EQ(pixels, nullptr);
    psx_rewind_set_title_blocked(true);
    psx_rewind_toggle();
    EXPECT_FALSE(psx_rewind_is_open());
    play(10);
    EXPECT_EQ(psx_rewind_snap_count(), 0);
    psx_rewind_set_title_blocked(false);
}

// --- The self-check ---

TEST(SelfCheck, FindsNothingInADeterministicMachine) {
    CPUState* cpu = busy::power_on();
    ASSERT_TRUE(busy::load(cpu, busy::first_state()));
    psx_selfcheck_start(20);
    busy::run_to_frame(cpu, interrupts_vblank_count() + 100, psx_selfcheck_finish_frame);
    EXPECT_GE(psx_selfcheck_result().frames, 80u);
    EXPECT_EQ(psx_selfcheck_result().differing, 0u);
}

TEST(SelfCheck, FindsHostValuesThatReachTheGuest) {
    static int s_host_value;
    static u64 s_leak_at;
    struct {
        void (*leak)();
        const char* section;
        u32 offset;
    } const cases[] = {
        {[] { psx_write_word(0x80100124, u32(++s_host_value)); }, "RAM", 0x100124},
        {[] { gpu_get_vram()[1024 * 500 + 7] = u16(++s_host_value); }, "VRAM", 2 * (1024 * 500 + 7)},
        {[] { psx_write_half(0x1F801D98, u16(++s_host_value)); }, "sound chip", 0x198},
    };
    for (const auto& c : cases) {
        static void (*leak)();
        leak = c.leak;
        CPUState* cpu = busy::power_on();
        ASSERT_TRUE(busy::load(cpu, busy::first_state()));
        s_leak_at = interrupts_vblank_count() + 12;
        psx_selfcheck_start(20);
        busy::run_to_frame(cpu, interrupts_vblank_count() + 30, [] {
            if (interrupts_vblank_count() == s_leak_at) leak();
            psx_selfcheck_finish_frame();
        });
        const SelfCheckResult& result = psx_selfcheck_result();
        EXPECT_GT(result.differing, 0u);
        EXPECT_EQ(result.first_frame, s_leak_at);
        EXPECT_STREQ(result.section, c.section);
        EXPECT_EQ(result.offset, c.offset);
    }
}

} // namespace
